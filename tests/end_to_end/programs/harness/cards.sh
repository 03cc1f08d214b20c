# The simulated cards of the setup, and the keys that a story finds on the first of them.
# shellcheck shell=bash disable=SC2154,SC2034

export PKCS11_MODULE_PATH=$module # for OpenSSL's engine

card_tool() { GNUTLS_PIN=${GNUTLS_PIN:-$pin} p11tool --provider="$module" "$@"; }

shows_cards() { [ "$(card_tool --list-token-urls | wc -l)" = "$1" ]; }

# has_mechanism NAME: whether the token $token_uri lists it.
has_mechanism() { [[ $(card_tool --list-mechanisms "$token_uri") == *"$1"* ]]; }

# Puts each card into its reader. The token of the first one is then known as $token and as the URI $token_uri.
insert_cards() {
  local number socket orders
  for number in $(seq "${#cards[@]}"); do
    socket=READER$number
    mkfifo "card$number.orders"
    exec {orders}<>"card$number.orders"
    # shellcheck disable=SC2086 # a card is several arguments
    start env -u LD_PRELOAD "$build/simcard" ${cards[number - 1]} --socket "${!socket}" <&"$orders" >/dev/null
    wait_until shows_cards "$number"
    if [ "$number" = 1 ]; then
      token=$(card_tool --list-tokens | sed -n 's/^\tLabel: //p')
      token_uri=$(card_tool --list-token-urls)
    fi
  done
}

# make_key NAME KIND [OPTION...]: the card makes a key of the kind rsa, p256 or p384, and gets a certificate for it. Both
# have the label NAME; NAME.pub and NAME.crt are the public key and the certificate.
make_key() {
  local name=$1 id type=(--generate-privkey=rsa --bits=2048)
  [ "$2" = rsa ] || type=(--generate-privkey=ecdsa --curve="sec${2}r1")
  id=$(printf %s "$name" | sha1sum | cut -c1-40)
  card_tool --login "${type[@]}" --label="$name" --id="$id" --outfile="$name.pub" "${@:3}" "$token_uri"
  certify "$name" -new -force_pubkey "$name.pub" -subj "/CN=$name/emailAddress=$name@example.org"
  card_tool --login --write --load-certificate="$name.crt" --label="$name" --id="$id" "$token_uri"
}

# key_uri NAME: how OpenSSL is told the private key, with the user's PIN.
key_uri() { echo "$token_uri;object=$1;type=private;pin-value=$pin"; }

# make_nss_database: the folder nss, which knows the module and trusts the authority.
make_nss_database() {
  make_authority
  mkdir nss
  certutil -N -d sql:nss --empty-password
  certutil -A -d sql:nss -n authority -t CT,C,C -i authority.crt
  modutil -dbdir sql:nss -add Talvo -libfile "$module" -force </dev/null
}

# use_in_java NAME [ALGORITHM IN OUT]...: Java signs or decrypts each file with that key.
use_in_java() { java "$here/harness/CardKey.java" "$(java_provider_file)" "$pin" "$@"; }

java_provider_file() {
  printf 'name = Talvo\nlibrary = %s\nslotListIndex = 0\n' "$module" >talvo.cfg
  echo talvo.cfg
}
