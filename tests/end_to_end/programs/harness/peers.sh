# The other parties of a story: a certificate authority, a TLS server, an SSH server, and whoever checks a signature.
# shellcheck shell=bash disable=SC2154,SC2034

new_file_key=(-newkey ec -pkeyopt ec_paramgen_curve:P-256 -noenc)

make_authority() {
  [ -f authority.crt ] ||
    openssl req -x509 "${new_file_key[@]}" -keyout authority.key -out authority.crt -subj "/CN=Test authority" 2>/dev/null
}

# certify NAME OPTION...: makes NAME.crt. The options of 'openssl x509' tell where key and subject come from.
certify() {
  make_authority
  openssl x509 "${@:2}" -CA authority.crt -CAkey authority.key -days 2 -out "$1.crt" -extfile <(
    echo "keyUsage = digitalSignature, nonRepudiation, keyEncipherment"
    echo "extendedKeyUsage = clientAuth, serverAuth, emailProtection"
    echo "subjectAltName = DNS:localhost, email:$1@example.org"
  )
}

# check_signature NAME FILE [OPTION...]: the file is a signature of letter.txt, with SHA-256 and the key NAME.
check_signature() { says "Verified OK" openssl dgst -sha256 -verify "$1.pub" -signature "$2" "${@:3}" letter.txt; }

# check_signed_message FILE: it is letter.txt as a CMS message, signed by somebody whom the authority knows.
check_signed_message() {
  openssl cms -verify -inform DER -in "$1" -CAfile authority.crt | cmp - letter.txt
}

# Listens on $tls_port of localhost and admits only those with a certificate. Its page shows protocol and certificate.
start_tls_server() {
  openssl req -new "${new_file_key[@]}" -keyout server.key -out server.csr -subj /CN=localhost 2>/dev/null
  certify server -req -in server.csr
  start openssl s_server -accept 127.0.0.1:0 -www -cert server.crt -key server.key \
    -CAfile authority.crt -Verify 1 -verify_return_error >server.log 2>&1
  wait_until grep ^ACCEPT server.log
  tls_port=$(sed -n 's/^ACCEPT .*://p' server.log)
  printf 'GET / HTTP/1.0\r\n\r\n' >request.txt
}

# check_page FILE NAME VERSION: the server's page says that NAME has logged in with this version of TLS.
check_page() {
  says "Subject: CN=$2\b" cat "$1"
  says "Protocol +: TLSv$3" cat "$1"
}

# 'ssh -F ssh.conf server' then reaches a server that admits the keys in the file authorized_keys. The server is
# given a socket, so it needs no port. It looks for that file in the user's home, where it sees the story's folder.
prepare_ssh_server() {
  local as_user=()
  [ "$(id -u)" = 0 ] || as_user=(--map-current-user --keep-caps)
  dropbearkey -t ecdsa -f host.key >/dev/null 2>&1
  ln -s . .ssh
  install -m 600 /dev/null authorized_keys
  cat >ssh_server <<END
#!/bin/sh
mount --bind . '$(getent passwd "$(id -u)" | cut -d: -f6)'
exec /usr/sbin/dropbear -i -s -r host.key
END
  chmod +x ssh_server
  cat >ssh.conf <<END
ProxyCommand env -u LD_PRELOAD unshare --mount ${as_user[*]} socat - EXEC:./ssh_server
IdentityFile none
UserKnownHostsFile $work/known_hosts
StrictHostKeyChecking accept-new
END
  printf '#!/bin/sh\ncat "%s"\n' "$work/pin.txt" >askpass
  chmod +x askpass
  export SSH_ASKPASS=$work/askpass SSH_ASKPASS_REQUIRE=force
}
