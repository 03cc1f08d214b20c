#!/usr/bin/env bash
# Runs a command as if the product were installed and had readers: scripts/sandbox.sh BUILD [READER]... -- COMMAND...
# The command sees a /usr/local/lib and a /usr/local/etc of its own, into which the build folder is installed, and a PC/SC
# service of its own; 'simreader --help' tells about the readers. It needs no root, and the machine stays as it is.
set -euo pipefail
[ $# -ge 3 ] || { sed -n '2,4s/^# //p' "$0" >&2; exit 2; }

# A user namespace lets an ordinary user mount. The command gets none of the rights that this takes.
if [ "$1" != --inside ]; then
  as_user=()
  [ "$(id -u)" = 0 ] || as_user=(--map-current-user --keep-caps)
  exec unshare --mount "${as_user[@]}" "$0" --inside "$@"
fi
as_before=()
[ "$(id -u)" = 0 ] || as_before=(setpriv --inh-caps=-all --ambient-caps=-all)
build=$(realpath "$2")
shift 2

mount -t tmpfs -o mode=755 sandbox /usr/local/lib
mount -t tmpfs -o mode=755 sandbox /usr/local/etc

# What 'cmake --install' runs, but for its list of installed files: the list of a real installation stays as it is.
script=/usr/local/etc/install.cmake
sed 's|"[^"]*/[$]{CMAKE_INSTALL_MANIFEST}"|/dev/null|' "$build/cmake_install.cmake" >"$script"
env -u DESTDIR -u CMAKE_INSTALL_MODE cmake -DCMAKE_INSTALL_PREFIX=/usr/local -P "$script" >/dev/null
rm "$script"

exec "${as_before[@]}" "$build/simreader" "$@"
