#!/usr/bin/env bash
# Signs a card module, so that the proxy opens it: scripts/sign-module.sh PRIVATE_KEY MODULE [SIGNATURE]
# The signature goes beside the module unless another file is named; /usr/local/etc/vandor/sigs/x64/NAME.sig does too.
# It covers the module's file name: rename or strip the module first.
#
# A new key:               openssl genrsa -out private.pem 2048
# Its half for the build:  openssl pkey -in private.pem -pubout -outform DER -out public.der
#                          cmake -DTALVO_MODULE_KEY=$PWD/public.der ...
set -euo pipefail
[ $# -ge 2 ] || { sed -n '2,4s/^# //p' "$0" >&2; exit 2; }
key=$1
module=$2
signature=${3:-$module.sig}

new=$(mktemp "$signature.XXXXXX")
trap 'rm -f "$new"' EXIT
{ printf %s "${module##*[/\\:]}"; cat -- "$module"; } | openssl dgst -sha256 -sign "$key" -out "$new"
if [ "$(stat -c %s "$new")" != 256 ]; then
  echo "The key must be an RSA key of 2048 bits." >&2
  exit 1
fi
chmod 644 "$new"
mv -- "$new" "$signature"
