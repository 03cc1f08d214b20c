#!/usr/bin/env bash
# Runs a command on a copy of this tree in a fresh Debian of any release: scripts/on-debian.sh RELEASE COMMAND...
# For example: scripts/on-debian.sh trixie scripts/test.sh
# It needs root's rights, for which it asks sudo, and some GB in /var/tmp for as long as it runs. Where not even root may
# make such a system, as in most containers, it says so and ends with 77.
set -euo pipefail
[ $# -ge 2 ] || { sed -n '2,5s/^# //p' "$0" >&2; exit 2; }
[ "$(id -u)" = 0 ] || exec sudo env CI="${CI:-}" "$0" "$@"
scripts=$(dirname "$(realpath "$0")")

if [ "$1" != --inside ]; then
  root=$(mktemp -d /var/tmp/debian.XXXXXX)
  chmod 755 "$root"
  trap 'kill -KILL $(</proc/$$/task/$$/children) 2>/dev/null || true; rm -rf --one-file-system "$root"' EXIT
  # All that runs in there ends with unshare, and the mounts go with it.
  apart=(unshare --mount --mount-proc --pid --fork --kill-child)
  mkdir "$root/dev"
  "${apart[@]}" mknod -m 666 "$root/dev/null" c 1 3 2>/dev/null || {
    echo "No other Debian can be made here, because mounts or device files are not allowed." >&2
    exit 77
  }
  command -v debootstrap >/dev/null || "$scripts/setup.sh" tests
  "${apart[@]}" "$0" --inside "$root" "$@"
  exit
fi

root=$2 release=$3
shift 3
mount --bind "$root" "$root"
cd "$root"

# Packages come from where this machine has its own, and in the same way.
mirror=$(apt-get indextargets --format "\$(REPO_URI)" | grep -m 1 -E '^https?://.*/debian/$') || true
echo "Making a fresh Debian ($release)..."
"$scripts/fetch.sh" debootstrap --variant=minbase "$release" . ${mirror:+"$mirror"} 2>&1 | sed -u '/^I: /d'
apt-config dump Acquire >etc/apt/apt.conf.d/90machine

# People have blanks in their folders, too.
project="root/a project"
mkdir "$project"
tar -C "$scripts/.." --exclude-vcs --exclude=./build -c . | tar -C "$project" --no-same-owner -x

mount -t proc proc proc
mount --rbind /dev dev
pivot_root . .
umount -l .
cd "/$project"
exec env -i PATH=/usr/sbin:/usr/bin:/sbin:/bin HOME=/root LANG=C.UTF-8 "$@"
