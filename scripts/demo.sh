#!/usr/bin/env bash
# Shows the product at work without a card or a reader. It starts a PC/SC service of its own with a virtual reader, puts a
# simulated card into it, and lets a real program load the card module. Nothing of it remains.
set -euo pipefail
cd "$(dirname "$0")/.."

scripts/setup.sh
echo "Building..."
cmake --preset release >/dev/null
cmake --build --preset release --target talvokcm11 simreader simcard >/dev/null

work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
export work module=$PWD/build/release/editions/k/libtalvokcm11.so simcard=$PWD/build/release/simcard

build/release/simreader "Talvo Demo Reader" -- bash -euo pipefail -c '
  # A card lies in the reader as long as its program runs.
  coproc card { exec "$simcard" ias --socket "$READER1"; }
  read -r greeting <&"${card[0]}"
  echo "In the reader: $greeting"
  echo

  echo "The tool of Mozilla browsers for security modules loads libtalvokcm11.so and sees:"
  certutil -N -d "sql:$work" --empty-password
  modutil -dbdir "sql:$work" -add "Talvo+K" -libfile "$module" -force >/dev/null
  # It ends with a complaint, because the module does not open cards yet.
  modutil -dbdir "sql:$work" -list "Talvo+K" 2>/dev/null | sed "/^$/d" || true

  echo quit >&"${card[1]}"
  wait "$card_PID"
'
