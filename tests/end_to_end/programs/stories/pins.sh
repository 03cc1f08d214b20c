# A card holder changes the PIN, blocks it with wrong ones, and unblocks it with the PUK, which is then changed too.
# shellcheck shell=bash disable=SC2154

logs_in() { GNUTLS_PIN=$1 card_tool --login --test-sign "$token_uri;object=key"; }
# OpenSSL meets the blocked PIN: with the address sanitizer preloaded, p11tool hangs at its exit after that error.
signs_with() { openssl dgst -engine pkcs11 -keyform engine -sign "$(pin=$1 key_uri key)" letter.txt; }

make_key key "${key_kinds[-1]}"
make_nss_database

step "modutil changes the PIN"
echo 24680 >new-pin.txt
modutil -dbdir sql:nss -changepw "$token" -pwfile pin.txt -newpwfile new-pin.txt -force </dev/null
logs_in 24680

step "Three wrong PINs block it"
for _ in 1 2; do
  refuses "Wrong PIN has been provided" logs_in "$pin"
done
refuses "${last_refusal:-PIN incorrect}" signs_with "$pin"
refuses "PIN locked" signs_with 24680

step "p11tool unblocks it with the PUK"
GNUTLS_SO_PIN=$puk GNUTLS_PIN=13579 card_tool --initialize-pin "$token_uri"
logs_in 13579

step "p11tool changes the PUK"
GNUTLS_SO_PIN=$puk GNUTLS_NEW_SO_PIN=99887766 card_tool --initialize-so-pin "$token_uri"
GNUTLS_SO_PIN=99887766 card_tool --initialize-pin "$token_uri"
logs_in "$pin"
