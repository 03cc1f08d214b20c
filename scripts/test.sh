#!/usr/bin/env bash
# Builds the project and passes its tests: scripts/test.sh [release|debug|asan|tsan]
set -euo pipefail
cd "$(dirname "$0")/.."
preset=${1:-release}

scripts/setup.sh
cmake --preset "$preset" -DTALVO_WERROR="${TALVO_WERROR:-OFF}"
cmake --build --preset "$preset"
ctest --test-dir "build/$preset" --output-on-failure --parallel "$(nproc)"
