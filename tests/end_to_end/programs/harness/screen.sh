# A virtual screen for the PIN dialog, and the hands of the person before it.
# shellcheck shell=bash

start_screen() {
  # The dialog has the sanitizer built in, and would inherit a second one from the program.
  [ -z "${SANITIZER_LIBRARY:-}" ] || skip "the PIN dialog does not start with a preloaded sanitizer"
  start Xvfb -displayfd 1 -screen 0 800x800x24 -nolisten tcp -noreset >display.txt 2>/dev/null
  wait_until test -s display.txt
  DISPLAY=:$(cat display.txt)
  export DISPLAY NO_AT_BRIDGE=1
}

is_gone() { ! xdotool getwindowname "$1"; }

find_window() { xdotool search --onlyvisible --limit 1 --name "$1"; }

has_window_or_ended() { find_window "$1" || ! kill -0 "$2"; }

# with_dialog TITLE TEXT COMMAND...: the command succeeds, and on its way opens a dialog whose title fits. The text is
# typed into it, once a person could have seen it.
with_dialog() {
  start "${@:3}"
  local program=$! window
  wait_until has_window_or_ended "$1" "$program"
  window=$(find_window "$1") || fail "no dialog '$1' from ${*:3}"
  xdotool windowfocus --sync "$window" sleep 1 type "$2"
  xdotool key Return
  wait_until is_gone "$window"
  wait "$program"
}
