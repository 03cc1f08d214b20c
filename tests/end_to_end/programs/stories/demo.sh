# The demonstration of the README comes to its end in both of its forms, and leaves nothing behind.
# shellcheck shell=bash disable=SC2154

needs_mounts
start_screen
mkdir temporary
demonstrate() { TMPDIR=$work/temporary "$root/scripts/demo.sh" --build "$build" "$@"; }

step "The programs hand over the PIN"
says "^Verified OK" demonstrate

step "The dialog asks for the PIN"
with_dialog "PIN verification" "$pin" says "^Verified OK" demonstrate --dialog
rmdir temporary
