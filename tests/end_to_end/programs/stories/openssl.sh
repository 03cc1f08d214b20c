# OpenSSL with its PKCS#11 engine: signatures, decryption, and logins to a TLS server.
# shellcheck shell=bash disable=SC2154

engine=(-engine pkcs11 -keyform engine)
start_tls_server

for kind in "${key_kinds[@]}"; do
  step "A signature ($kind)"
  make_key "$kind" "$kind"
  openssl dgst "${engine[@]}" -sha256 -sign "$(key_uri "$kind")" -out letter.sig letter.txt
  check_signature "$kind" letter.sig

  for version in 1.2 1.3; do
    step "A login with TLS $version ($kind)"
    openssl s_client "${engine[@]}" -connect "localhost:$tls_port" "-tls${version/./_}" -CAfile authority.crt -quiet \
      -cert "$kind.crt" -key "$(key_uri "$kind")" <request.txt >page.html
    check_page page.html "$kind" "$version"
  done
done

step "PSS, with a salt as long as the hash"
pss=(-sigopt rsa_padding_mode:pss -sigopt rsa_pss_saltlen:digest)
openssl dgst "${engine[@]}" -sha256 -sign "$(key_uri rsa)" "${pss[@]}" -out letter.sig letter.txt
check_signature rsa letter.sig "${pss[@]}"

step "PSS with the longest salt, which the engine can only pad itself, for a token that has raw RSA"
pss=(-sigopt rsa_padding_mode:pss)
sign=(openssl dgst "${engine[@]}" -sha256 -sign "$(key_uri rsa)" "${pss[@]}" -out letter.sig letter.txt)
if has_mechanism CKM_RSA_X_509; then
  "${sign[@]}"
  check_signature rsa letter.sig "${pss[@]}" -sigopt rsa_pss_saltlen:max
else
  refuses "Error signing data" "${sign[@]}"
fi

for padding in pkcs1 oaep; do
  step "Decryption ($padding)"
  openssl pkeyutl -encrypt -pubin -inkey rsa.pub -pkeyopt "rsa_padding_mode:$padding" -in letter.txt -out letter.enc
  openssl pkeyutl -decrypt "${engine[@]}" -inkey "$(key_uri rsa)" -pkeyopt "rsa_padding_mode:$padding" -in letter.enc |
    cmp - letter.txt
done
