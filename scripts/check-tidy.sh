#!/usr/bin/env bash
# Checks that the product's sources pass .clang-tidy. With names of files it checks only those.
set -euo pipefail
cd "$(dirname "$0")/.."

# A build folder for clang tells how each file is compiled. Nothing needs to be built there.
cmake --preset asan >/dev/null

files=("$@")
[ $# -gt 0 ] ||
  mapfile -t files < <(find . \( -path ./build -o -path ./.git -o -path ./tests \) -prune -o -name '*.cpp' -print)
printf '%s\0' "${files[@]}" | xargs -0 -n 4 -P "$(nproc)" clang-tidy -p build/asan --quiet 2>&1 |
  { grep -v ' warnings\? generated\.$' || true; }
