# NSS, on which browsers and mail programs stand: enrolment, signed and encrypted mail, key import, TLS logins.
# shellcheck shell=bash disable=SC2154

make_nss_database
start_tls_server
head -c 64 /dev/urandom >noise
database=(-d sql:nss -f pin.txt)

sign_message() {
  cmsutil -S "${database[@]}" -N "$token:$1" -H SHA256 -i letter.txt -o letter.p7
  check_signed_message letter.p7
}

for kind in "${key_kinds[@]}"; do
  step "certutil makes a key ($kind) with a request, and stores the certificate"
  type=(-k rsa -g 2048)
  [ "$kind" = rsa ] || type=(-k ec -q "nist$kind" --keyOpFlagsOn decrypt)
  certutil -R "${database[@]}" -h "$token" "${type[@]}" -z noise -s "CN=$kind" -o "$kind.csr"
  certify "$kind" -req -inform DER -in "$kind.csr" # which checks the request's signature
  certutil -A "${database[@]}" -h "$token" -n "$kind" -t ,, -i "$kind.crt"
  says ":$kind +u,u,u" certutil -L "${database[@]}" -h "$token"

  step "cmsutil signs ($kind)"
  sign_message "$kind"

  for version in 1.2 1.3; do
    step "tstclnt logs in with TLS $version ($kind)"
    tstclnt -d sql:nss -W pin.txt -h localhost -4 -p "$tls_port" -V "tls$version:tls$version" -n "$token:$kind" \
      -A request.txt >page.html
    check_page page.html "$kind" "$version"
  done
done
[ "$(certutil -K "${database[@]}" -h "$token" | grep -c '^< *[0-9]*>')" = "${#key_kinds[@]}" ]

for cipher in aes256 des3; do
  step "cmsutil decrypts ($cipher)"
  openssl cms -encrypt -binary "-$cipher" -in letter.txt -outform DER -out letter.p7 rsa.crt
  cmsutil -D "${database[@]}" -i letter.p7 | cmp - letter.txt
done

for kind in "${key_kinds[@]}"; do
  step "pk12util brings a key ($kind) and its certificate to the card, where it signs"
  name=imported-$kind
  type=(-newkey rsa:2048 -noenc)
  [ "$kind" = rsa ] || type=("${new_file_key[@]}")
  openssl req -new "${type[@]}" -keyout "$name.key" -out "$name.csr" -subj "/CN=$name" 2>/dev/null
  certify "$name" -req -in "$name.csr"
  openssl pkcs12 -export -inkey "$name.key" -in "$name.crt" -name "$name" -passout pass:secret -out "$name.p12"
  pk12util -i "$name.p12" -W secret -d sql:nss -h "$token" -k pin.txt
  sign_message "$name"
done
