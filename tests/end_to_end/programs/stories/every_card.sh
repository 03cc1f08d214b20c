# Several cards at once. Each start of a program has every module behind the proxy probe every card.
# shellcheck shell=bash disable=SC2154

step "Each card shows once"
mapfile -t token_uris < <(card_tool --list-token-urls | sort -u)
[ "${#token_uris[@]}" = "${#cards[@]}" ] || fail "the tokens are: ${token_uris[*]}"
shows_cards "${#cards[@]}"

for number in "${!token_uris[@]}"; do
  token_uri=${token_uris[number]}
  step "A key and a signature: $token_uri"
  kind=rsa
  ! has_mechanism CKM_ECDSA || kind=p256
  make_key "key$number" "$kind"
  openssl dgst -engine pkcs11 -keyform engine -sha256 -sign "$(key_uri "key$number")" -out letter.sig letter.txt
  check_signature "key$number" letter.sig
done
