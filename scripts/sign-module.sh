#!/usr/bin/env bash
# Signs a card module or a PIN program: scripts/sign-module.sh BUILD_FOLDER PRIVATE_KEY FILE [SIGNATURE [NAME]]
# The signature goes beside the file unless another place is named; /usr/local/etc/vandor/sigs/x64/NAME.sig does too.
# It covers the file's name, so rename the file first, or tell the NAME that it will have; and strip it first. None is
# written that the modules of this build would refuse.
set -euo pipefail
[ $# -ge 3 ] || { sed -n '2,5s/^# //p' "$0" >&2; exit 2; }
public_key=$1/generated/module_key.der
private_key=$2
file=$3
signature=${4:-$file.sig}
name=${5:-${file##*[/\\:]}}

fail() { echo "$1" >&2; exit 1; }
signed_bytes() { printf %s "$name"; cat -- "$file"; }

[ -f "$public_key" ] || fail "$1 is not a build folder of this project."
new=$(mktemp "$signature.XXXXXX")
trap 'rm -f "$new"' EXIT
signed_bytes | openssl dgst -sha256 -sign "$private_key" -out "$new"
signed_bytes | openssl dgst -sha256 -keyform DER -verify "$public_key" -signature "$new" >/dev/null 2>&1 ||
  fail "$private_key does not belong to the public key that is built in, so the signature of $file would be refused."
chmod 644 "$new"
mv -- "$new" "$signature"
