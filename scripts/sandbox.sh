#!/usr/bin/env bash
# Runs a command as if the product were installed and had readers: scripts/sandbox.sh BUILD [READER]... -- COMMAND...
# The command sees a /usr/local/lib and a /usr/local/etc of its own, into which the build folder is installed, and a PC/SC
# service of its own; 'simreader --help' tells about the readers. It needs no root, and the machine stays as it is.
#   --check   alone, only tells whether that can work here, and needs no package for it
set -euo pipefail
[ $# -ge 3 ] || [ "${1:-}" = --check ] || { sed -n '2,5s/^# //p' "$0" >&2; exit 2; }

as_user=() as_before=()
if [ "$(id -u)" != 0 ]; then
  # A user namespace lets an ordinary user mount. The command gets none of the rights that this takes.
  as_user=(--map-current-user --keep-caps)
  as_before=(setpriv --inh-caps=-all --ambient-caps=-all)
fi
may_mount() { unshare --mount "${as_user[@]}" true 2>/dev/null; }
# Asked by the number of the system call, because perl is on every Debian.
may_trace() {
  local ptrace=117
  [ "$(uname -m)" != x86_64 ] || ptrace=101
  perl -e 'exit(syscall(shift() + 0, 0, 0, 0, 0) != 0)' "$ptrace"
}

if [ "$1" = --check ]; then
  may_mount || may_trace || {
    echo "This takes the right to mount or to trace, and neither is given here. 'docker run --privileged' gives both." >&2
    exit 1
  }
  exit
fi
if [ "$1" != --inside ] && may_mount; then
  exec unshare --mount "${as_user[@]}" "$0" --inside "$@"
fi

if [ "$1" = --inside ]; then
  shift
  root=''
  mount -t tmpfs -o mode=755 sandbox /usr/local/lib
  mount -t tmpfs -o mode=755 sandbox /usr/local/etc
else
  # An ordinary container allows no mounts. There proot shows the command its folders.
  command -v proot >/dev/null || { echo "No mounts are allowed here, so this needs the package proot." >&2 && exit 1; }
  root=$(mktemp -d)
  trap 'rm -rf "$root"' EXIT
  mkdir -p "$root"/usr/local/{lib,etc}
fi
build=$(realpath "$1")
shift

# What 'cmake --install' runs, but for its list of installed files: the list of a real installation stays as it is.
script=$root/usr/local/etc/install.cmake
sed 's|"[^"]*/[$]{CMAKE_INSTALL_MANIFEST}"|/dev/null|' "$build/cmake_install.cmake" >"$script"
env -u CMAKE_INSTALL_MODE DESTDIR="$root" cmake -DCMAKE_INSTALL_PREFIX=/usr/local -P "$script" >/dev/null
rm "$script"

[ -n "$root" ] || exec "${as_before[@]}" "$build/simreader" "$@"

readers=()
until [ "$1" = -- ]; do
  readers+=("$1")
  shift
done
"$build/simreader" "${readers[@]}" -- \
  proot -b "$root/usr/local/lib:/usr/local/lib" -b "$root/usr/local/etc:/usr/local/etc" "${@:2}"
