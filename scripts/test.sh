#!/usr/bin/env bash
# Builds the project and passes its tests: scripts/test.sh [release|debug|asan|tsan]
set -euo pipefail
cd "$(dirname "$0")/.."
preset=${1:-release}

scripts/sandbox.sh --check
scripts/setup.sh tests
cmake --preset "$preset" -DTALVO_WERROR="${TALVO_WERROR:-OFF}"
cmake --build --preset "$preset"

# Of the tests that pass, only every hundredth is told.
result=0
ctest --test-dir "build/$preset" --output-on-failure --no-tests=error --parallel "$(nproc)" |
  sed -u -E '/^ +Start +[0-9]+: /d
    /^ *[0-9]+\/[0-9]+ Test .* Passed +[0-9.]+ sec/ { /^ *[0-9]*00\//!d; s/ Test .*/ tests done/ }' || result=$?

skipped=$(grep -c 'no mounts are allowed here$' "build/$preset/Testing/Temporary/LastTest.log") || true
if [ "$skipped" != 0 ]; then
  echo "$skipped tests were skipped, because they may not mount."
  as_user=()
  [ "$(id -u)" = 0 ] || as_user=(--map-root-user)
  if unshare --mount "${as_user[@]}" unshare --mount --map-root-user true 2>/dev/null; then
    echo "But mounts are allowed here, so this is a fault."
    result=1
  else
    echo "In a container that was started with 'docker run --privileged' they run, too."
  fi
fi
exit "$result"
