#!/usr/bin/env bash
# Makes the images that the program carries from the drawings beside them. Packages: librsvg2-bin imagemagick
set -euo pipefail
cd "$(dirname "$0")"
for drawing in *.svg; do
  rsvg-convert "$drawing" -o "${drawing%.svg}.png"
done
convert window_icon.png -channel A -threshold 50% +channel -colors 16 window_icon.xpm
rm window_icon.png
