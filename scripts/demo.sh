#!/usr/bin/env bash
# Shows the product at work without a card or a reader: scripts/demo.sh [--dialog] [--build FOLDER]
#   --dialog   the PIN for the signature is asked by the real dialog, on your screen
#   --build    use this finished build folder; else the packages are installed and build/release is built
set -euo pipefail
script=$(realpath "$0")
root=${script%/scripts/*}

step() { printf '\n== %s\n' "$*"; }

# Shows what a command says only when it fails.
quietly() { "$@" >output.txt 2>&1 || { cat output.txt >&2 && echo "This has failed: $*" >&2 && false; }; }

# Runs in the sandbox, in a folder that is removed afterwards.
demonstrate() {
  local module=/usr/local/lib/libtalvokcm11.so pin=1234 name=(--label=alice --id=01)
  card_tool() { GNUTLS_PIN=$pin p11tool --provider="$module" "$@"; }

  step "A simulated card goes into a virtual reader, and the module shows it to GnuTLS's p11tool."
  # The card lies in the reader until this shell ends.
  coproc { exec "$build/simcard" ias --socket "$READER1"; }
  until card_tool --list-tokens | grep -E 'Label|Model'; do
    [ $SECONDS -lt 60 ] || { echo "The card does not show." >&2 && exit 1; }
    sleep 0.1
  done

  step "p11tool has the card make an RSA key of 2048 bits. Only its public half comes out."
  quietly card_tool --login --generate-privkey=rsa --bits=2048 "${name[@]}" --outfile=alice.pub pkcs11:

  step "A certificate authority, made up for the moment, certifies that key as Alice's."
  quietly openssl req -x509 -newkey rsa:2048 -noenc -keyout ca.key -out ca.crt -subj "/CN=Demo authority"
  quietly openssl x509 -new -force_pubkey alice.pub -CA ca.crt -CAkey ca.key -subj /CN=Alice -out alice.crt

  step "The certificate is stored on the card, which now lists:"
  quietly card_tool --login --write --load-certificate=alice.crt "${name[@]}" pkcs11:
  card_tool --login --list-all 'pkcs11:object=alice' | grep Type:

  echo "I owe you one. Alice" >letter.txt
  if $with_dialog; then
    step "A Java program signs a letter and gives no PIN, so the dialog asks for it: type $pin."
    printf 'name = Talvo\nlibrary = %s\nslotListIndex = 0\n' "$module" >talvo.cfg
    quietly java "$root/tests/end_to_end/programs/harness/CardKey.java" talvo.cfg "" alice \
      SHA256withRSA letter.txt letter.sig
  else
    step "OpenSSL hands over the PIN, and the card signs a letter."
    PKCS11_MODULE_PATH=$module quietly openssl dgst -sha256 -engine pkcs11 -keyform engine \
      -sign "pkcs11:object=alice;type=private;pin-value=$pin" -out letter.sig letter.txt
  fi

  step "OpenSSL verifies the signature with the certificate that it is given from the card:"
  card_tool --export 'pkcs11:object=alice;type=cert' | openssl x509 -noout -pubkey >certified.pub
  openssl dgst -sha256 -verify certified.pub -signature letter.sig letter.txt
}

with_dialog=false is_inside=false build='' options=() packages=demo
while [ $# -gt 0 ]; do
  case $1 in
  --dialog) with_dialog=true options=(--dialog) packages=dialog ;;
  --build) build=$(realpath "${2:?--build needs a folder}") && shift ;;
  --inside) is_inside=true ;;
  *) sed -n '2,4s/^# //p' "$script" >&2 && exit 2 ;;
  esac
  shift
done

if $is_inside; then
  demonstrate
  exit
fi
if $with_dialog && [ -z "${DISPLAY:-}${WAYLAND_DISPLAY:-}" ]; then
  echo "The dialog needs a screen, but neither DISPLAY nor WAYLAND_DISPLAY is set." >&2
  exit 1
fi
if [ -z "$build" ]; then
  cd "$root"
  scripts/sandbox.sh --check
  scripts/setup.sh "$packages"
  echo "Building; the first time this takes some minutes..."
  cmake --preset release >/dev/null
  # Ninja then shows only the messages of what fails.
  cmake --build --preset release --target product simreader simcard -- --quiet || {
    echo "The build has failed; the disk has $(df -h --output=avail build | tail -n 1 | tr -d ' ') left." >&2
    echo "Where memory is short, this builds one file at a time: CMAKE_BUILD_PARALLEL_LEVEL=1 $0" >&2
    exit 1
  }
  build=$root/build/release
fi

work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
cd "$work"
"$root/scripts/sandbox.sh" "$build" "Talvo Demo Reader" -- "$script" --inside --build "$build" "${options[@]}"
