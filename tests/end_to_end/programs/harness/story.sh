# The frame of a story: its folder, its helper processes, and how it checks what programs do.
# shellcheck shell=bash disable=SC2154

helpers=()

# The story runs in a new folder, which is also its home. The first command that fails ends it.
begin_story() {
  work=$(mktemp -d)
  trap end_story EXIT
  trap 'echo "FAILED: ${BASH_SOURCE[0]##*/}, line $LINENO: $BASH_COMMAND" >&2' ERR
  cd "$work" || exit
  unset DISPLAY WAYLAND_DISPLAY SSH_AUTH_SOCK XDG_CONFIG_HOME LANGUAGE
  export HOME=$work LC_ALL=C.UTF-8
  echo "$pin" >pin.txt
  echo "A letter to be signed." >letter.txt

  # A module with the address sanitizer needs its library in the program. Leaks are the programs' own, and Java
  # handles its segmentation faults itself.
  if [ -n "${SANITIZER_LIBRARY:-}" ]; then
    export LD_PRELOAD=$SANITIZER_LIBRARY ASAN_OPTIONS=detect_leaks=0:handle_segv=0
  fi
}

end_story() {
  kill "${helpers[@]}" 2>/dev/null || true
  wait
  rm -rf "$work"
}

# start COMMAND...: runs it in the background until the story ends.
start() {
  "$@" <&0 &
  helpers+=($!)
}

step() { printf '\n== %s\n' "$*"; }

fail() {
  echo "FAILED: $*" >&2
  exit 1
}

skip() {
  echo "SKIPPED: $*"
  exit 77
}

# For a story that mounts folders of its own, or starts a sandbox inside its own.
needs_mounts() {
  unshare --map-root-user --mount true 2>/dev/null || skip "no mounts are allowed here"
}

# says PATTERN COMMAND...: the command succeeds, and a line of its output fits the extended regular expression.
says() {
  local output
  output=$("${@:2}" 2>&1) || fail "${*:2}"$'\n'"$output"
  grep -E -- "$1" <<<"$output" || fail "no '$1' from ${*:2}"$'\n'"$output"
}

# refuses PATTERN COMMAND...: the command fails, and for the reason that the pattern names.
refuses() {
  local output
  if output=$("${@:2}" 2>&1); then
    fail "no failure of ${*:2}"$'\n'"$output"
  fi
  grep -E -- "$1" <<<"$output" || fail "no '$1' from ${*:2}"$'\n'"$output"
}

# wait_until COMMAND...: repeats it until it succeeds, for a minute at most.
wait_until() {
  local end=$((SECONDS + 120))
  until "$@" >/dev/null 2>&1; do
    [ $SECONDS -lt $end ] || fail "still waiting for: $*"
    sleep 0.05
  done
}
