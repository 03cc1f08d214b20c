# GnuTLS: p11tool makes keys, stores certificates and signs, with the module in its own process and behind p11-kit.
# shellcheck shell=bash disable=SC2154

needs_mounts

for kind in "${key_kinds[@]}"; do
  step "p11tool makes a key ($kind), stores its certificate and signs"
  make_key "$kind" "$kind"
  says "Verifying against public key in the token... ok" card_tool --login --test-sign "$token_uri;object=$kind"
  card_tool --export "$token_uri;object=$kind;type=cert" | openssl x509 | cmp - "$kind.crt"
done

for kind in "${key_kinds[@]:1}"; do
  step "p11tool brings a private key ($kind) alone; the card signs with it, and OpenSSL requests its certificate"
  openssl req -new "${new_file_key[@]}" -keyout brought.key -out brought.csr -subj /CN=brought 2>/dev/null
  openssl pkey -in brought.key -pubout -out brought.pub
  card_tool --login --write --load-privkey=brought.key --label=brought "$token_uri"
  openssl dgst -sha256 -engine pkcs11 -keyform engine -sign "$(key_uri brought)" -out letter.sig letter.txt
  check_signature brought letter.sig
  openssl req -new -engine pkcs11 -keyform engine -key "$(key_uri brought)" -subj /CN=brought -out brought.csr
  openssl req -verify -in brought.csr -noout -pubkey -out requested.pub
  cmp requested.pub brought.pub
done

step "A program that the settings do not name gets in through 'p11-kit remote'"
mkdir modules
echo "remote: |p11-kit remote $module" >modules/talvo.module
cp "$(command -v p11tool)" unknown-program
# p11-kit reads no module files in root's home, so the folder is laid over the system's for this one command.
with_module_file() {
  unshare --map-root-user --mount sh -c 'mount --bind modules /usr/share/p11-kit/modules && exec "$@"' sh "$@"
}
for kind in "${key_kinds[@]}"; do
  says "Verifying against public key in the token... ok" \
    with_module_file ./unknown-program --login --set-pin="$pin" --test-sign "$token_uri;object=$kind"
done

step "p11tool deletes a key with all that belongs to it"
card_tool --login --batch --delete "$token_uri;object=rsa"
refuses "No matching objects" card_tool --login --list-all "$token_uri;object=rsa"
