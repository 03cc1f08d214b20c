#!/usr/bin/env bash
# Checks that every source file is formatted as .clang-format says. With --fix it formats them.
set -euo pipefail
cd "$(dirname "$0")/.."

options=(--dry-run --Werror)
[ "${1:-}" != --fix ] || options=(-i)
find . \( -path ./build -o -path ./.git \) -prune -o \( -name '*.h' -o -name '*.cpp' \) -print0 |
  xargs -0 -n 100 -P "$(nproc)" clang-format "${options[@]}"
