#!/usr/bin/env bash
# Installs the packages that this machine lacks, with sudo: scripts/setup.sh [product|demo|dialog|tests]
# These are groups of packages.txt. Each needs those before it, and the product needs the first one only.
set -euo pipefail
list=$(dirname "$0")/packages.txt
group="[${1:-product}]"
grep -qF "$group" "$list" || { sed -n '2,3s/^# //p' "$0" >&2; exit 2; }

packages=$(awk -v last="$group" '/^\[/ { if (found) exit; found = $1 == last } /^[^[#]/' "$list")
missing=()
for package in $packages; do
  dpkg-query -W -f '${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || missing+=("$package")
done
[ ${#missing[@]} -gt 0 ] || exit 0

as_root=(env DEBIAN_FRONTEND=noninteractive)
[ "$(id -u)" = 0 ] || as_root=(sudo "${as_root[@]}")
echo "Installing: ${missing[*]}"
install='apt-get update -q && apt-get install -y -q --no-install-recommends "$@"'
"$(dirname "$0")/fetch.sh" "${as_root[@]}" sh -c "$install" sh "${missing[@]}"
