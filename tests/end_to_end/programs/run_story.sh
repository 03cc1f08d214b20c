#!/usr/bin/env bash
# Runs one story with the module and the cards of one setup: run_story.sh BUILD SETUP STORY
# shellcheck disable=SC1090,SC2154 # the setup and the story are chosen by the arguments
set -Eeuo pipefail
here=$(dirname "$(realpath "$0")")
root=$(realpath "$here/../../..")
build=$(realpath "$1")
source "$here/setups/$2.sh"

if [ "${4:-}" != --inside ]; then
  mapfile -t readers < <(seq -f 'Reader %g' "${#cards[@]}")
  exec "$root/scripts/sandbox.sh" "$build" "${readers[@]}" -- "$here/run_story.sh" "$build" "$2" "$3" --inside
fi

for part in "$here"/harness/*.sh; do
  source "$part"
done
begin_story
insert_cards
source "$here/stories/$3.sh"
echo "The story has come to its end."
