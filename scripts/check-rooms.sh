#!/usr/bin/env bash
# Checks that no room includes a header from above it: scripts/check-rooms.sh [TREE]
set -euo pipefail
cd "${1:-$(dirname "$0")/..}"

# Each room, and whose headers it may include besides its own. The generated deployment_keys.h lies below all rooms. The
# tests may include everything.
rooms='
common
crypto         common
reader         common
pinui          common reader
pkcs11         common crypto reader pinui
ias            common crypto reader
md             common crypto reader pinui ias
token          common crypto reader pinui pkcs11
token_ias      common crypto reader pinui pkcs11 ias md token
proxy          common crypto pkcs11/api
uipinprovider  common pinui
editions       common crypto reader pinui pkcs11 ias md token token_ias uipinprovider
base           common crypto reader pinui pkcs11 token uipinprovider
'

grep -rnE --include='*.h' --include='*.cpp' --include='*.def' --exclude-dir=build --exclude-dir=tests \
  '^\s*#\s*include\s*"' -- * |
  awk -v rooms="$rooms" '
    BEGIN {
      count = split(rooms, lines, "\n")
      for (i = 1; i <= count; ++i)
        if (split(lines[i], words, " ") > 0)
          allowed[words[1]] = lines[i]
    }
    {
      split($0, place, ":"); split(place[1], folders, "/"); split($0, quoted, "\"")
      room = folders[1]; header = quoted[2]
      if (header == "deployment_keys.h")
        next
      for (i = split(allowed[room], words, " "); i > 0; --i)
        if (index(header, words[i] "/") == 1 && header !~ /\.\./)
          next
      reason = allowed[room] == "" ? "is no room of scripts/check-rooms.sh" : "may not include " header
      print place[1] ":" place[2] ": " room "/ " reason
      failed = 1
    }
    END { exit failed }' >&2
