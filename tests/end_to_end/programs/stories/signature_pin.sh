# Keys that ask for the signature PIN at each use. Programs that know of such keys ask for it themselves; for the others
# the module opens its dialog.
# shellcheck shell=bash disable=SC2154

needs_mounts

sign_with_openssl() { # without a terminal it reads the key's PIN from its input
  setsid --wait openssl dgst -engine pkcs11 -keyform engine -sha256 -sign "$(key_uri seal)" -out letter.sig letter.txt \
    <<<"$1"
}

step "A key that may only sign is such a key"
make_key seal rsa --mark-sign
says CKA_ALWAYS_AUTH card_tool --login --list-privkeys "$token_uri;object=seal"

step "OpenSSL asks for its PIN, and the user's PIN will not do"
refuses "PIN incorrect" sign_with_openssl "$pin"
says "key PIN for seal" sign_with_openssl "$signature_pin"
check_signature seal letter.sig

step "Java does not ask, so the dialog does"
start_screen
rm letter.sig
with_dialog "signature PIN" "$signature_pin" use_in_java seal SHA256withRSA letter.txt letter.sig
check_signature seal letter.sig

step "The same with ssh"
prepare_ssh_server
ssh-keygen -i -m PKCS8 -f seal.pub >authorized_keys
with_dialog "signature PIN" "$signature_pin" says "^welcome" ssh -F ssh.conf -I "$module" server echo welcome

step "cmsutil answers both questions from one file. The card refuses the second answer, and the dialog asks"
make_nss_database
sign_with_cmsutil() { cmsutil -S -d sql:nss -f "$1" -N "$token:seal" -H SHA256 -i letter.txt -o letter.p7; }
with_dialog "signature PIN" "$signature_pin" says "Incorrect password" sign_with_cmsutil pin.txt
check_signed_message letter.p7

step "With two equal PINs it needs no dialog"
echo "$signature_pin" >equal-pin.txt
modutil -dbdir sql:nss -changepw "$token" -pwfile pin.txt -newpwfile equal-pin.txt -force </dev/null
rm letter.p7
DISPLAY='' sign_with_cmsutil equal-pin.txt
check_signed_message letter.p7

step "So does a program built on NSS that the settings don't name"
cp "$(command -v cmsutil)" unnamed
rm letter.p7
DISPLAY='' timeout 60 ./unnamed -S -d sql:nss -f equal-pin.txt -N "$token:seal" -H SHA256 -i letter.txt -o letter.p7
check_signed_message letter.p7
