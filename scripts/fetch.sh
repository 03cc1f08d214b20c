#!/usr/bin/env bash
# Runs a command that fetches packages. In CI it gets two more tries, because a mirror can be out of reach for a while.
set -euo pipefail

for pause in ${CI:+30 120}; do
  "$@" && exit
  echo "The packages could not be fetched or installed. Trying again in $pause seconds..." >&2
  sleep "$pause"
done
exec "$@"
