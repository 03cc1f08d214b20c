#!/usr/bin/env bash
# Builds the product and packs it as a Debian package, whose path is the last line that this prints.
set -euo pipefail
cd "$(dirname "$0")/.."

# Nobody shall take a former package for the one that could not be made.
rm -f build/release/talvo_*.deb

scripts/setup.sh product
cmake --preset release
cmake --build --preset release --target product

env -u CMAKE_INSTALL_MODE cpack --config build/release/CPackConfig.cmake
ls "$PWD"/build/release/talvo_*.deb
