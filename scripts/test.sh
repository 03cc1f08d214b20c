#!/usr/bin/env bash
# Builds the project and passes its tests: scripts/test.sh [release|debug|asan|tsan]
set -euo pipefail
cd "$(dirname "$0")/.."
preset=${1:-release}

scripts/setup.sh tests
cmake --preset "$preset" -DTALVO_WERROR="${TALVO_WERROR:-OFF}"
cmake --build --preset "$preset"

# Of the tests that pass, only every hundredth is told.
ctest --test-dir "build/$preset" --output-on-failure --no-tests=error --parallel "$(nproc)" |
  sed -u -E '/^ +Start +[0-9]+: /d
    /^ *[0-9]+\/[0-9]+ Test .* Passed +[0-9.]+ sec/ { /^ *[0-9]*00\//!d; s/ Test .*/ tests done/ }'
