# Java's PKCS#11 provider: keytool lists the keys, and a program signs and decrypts with them.
# shellcheck shell=bash disable=SC2154

for kind in "${key_kinds[@]}"; do
  make_key "$kind" "$kind"
done

provider=(-addprovider SunPKCS11 -providerarg "$(java_provider_file)")
on_card=(-keystore NONE -storetype PKCS11 -storepass "$pin" "${provider[@]}")
step "keytool lists the keys"
keytool -list "${on_card[@]}" >listed.txt
for kind in "${key_kinds[@]}"; do
  says "^$kind, PrivateKeyEntry" cat listed.txt
done

step "RSA: both kinds of signature, and decryption"
openssl pkeyutl -encrypt -pubin -inkey rsa.pub -in letter.txt -out letter.enc
use_in_java rsa SHA256withRSA letter.txt letter.sig RSASSA-PSS letter.txt letter.pss \
  RSA/ECB/PKCS1Padding letter.enc letter.dec
check_signature rsa letter.sig
check_signature rsa letter.pss -sigopt rsa_padding_mode:pss -sigopt rsa_pss_saltlen:digest
cmp letter.dec letter.txt

for kind in "${key_kinds[@]:1}"; do
  step "ECDSA ($kind)"
  use_in_java "$kind" SHA256withECDSA letter.txt letter.sig
  check_signature "$kind" letter.sig
done

if [ ${#key_kinds[@]} -gt 1 ]; then # the card takes EC keys
  step "keytool makes an EC key and its certificate for the card, and brings others from a file"
  make_with_keytool() { keytool -genkeypair -keyalg EC -groupname "$2" -alias "$1" -dname "CN=$1" "${@:3}"; }
  make_with_keytool made secp256r1 "${on_card[@]}"
  make_with_keytool brought secp384r1 -keystore file.p12 -storepass secret
  keytool -importkeystore -srckeystore file.p12 -srcstorepass secret \
    -destkeystore NONE -deststoretype PKCS11 -deststorepass "$pin" "${provider[@]}"
  for name in made brought; do
    keytool -exportcert -rfc -alias "$name" "${on_card[@]}" | openssl x509 -noout -pubkey >"$name.pub"
    use_in_java "$name" SHA256withECDSA letter.txt letter.sig
    check_signature "$name" letter.sig
  done
fi
