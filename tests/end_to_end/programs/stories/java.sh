# Java's PKCS#11 provider: keytool lists the keys, and a program signs and decrypts with them.
# shellcheck shell=bash disable=SC2154

for kind in "${key_kinds[@]}"; do
  make_key "$kind" "$kind"
done

step "keytool lists the keys"
keytool -list -keystore NONE -storetype PKCS11 -addprovider SunPKCS11 -providerarg "$(java_provider_file)" \
  -storepass "$pin" >listed.txt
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
