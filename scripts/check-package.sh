#!/usr/bin/env bash
# Installs the Debian package, sees a card with it, and purges it. It wants a machine that is thrown away:
# scripts/on-debian.sh trixie scripts/check-package.sh
set -euo pipefail
cd "$(dirname "$0")/.."
[ -z "$(find /usr/local -type f)" ] || { sed -n '2,3s/^# //p' "$0" >&2; exit 2; }

scripts/setup.sh demo
scripts/package.sh
cmake --build --preset release --target simreader simcard

# On some machines /usr/local is a link, and some had the product before it was a package.
mv /usr/local /srv/local
ln -s /srv/local /usr/local
cmake --install build/release >/dev/null
settings=/usr/local/etc/vandor/talvoproxy.x64.cfg
shared_settings=/usr/local/etc/vandor/talvolxcm.x64.cfg
echo Module1=libtalvokcm11.so >$settings
ln -sf /net/office.cfg $shared_settings

# Another build of the same sources is an upgrade.
export DEBIAN_FRONTEND=noninteractive
apt-get install -y -q ./build/release/talvo_*.deb </dev/null
scripts/package.sh
apt-get install -y -q ./build/release/talvo_*.deb </dev/null
grep ' upgrade talvo:' /var/log/dpkg.log
[ "$(cat $settings)" = Module1=libtalvokcm11.so ]
[ -L $shared_settings ]

# The proxy shows only the cards of signed modules.
build/release/simreader "Talvo Reader" -- timeout 60 bash -c '
  coproc { exec build/release/simcard ias --socket "$READER1"; }
  until p11tool --provider=/usr/local/lib/libtalvoproxyp11.so --list-tokens | grep Label; do sleep 0.1; done'

apt-get purge -y -q talvo
[ -L /usr/local ] && [ -z "$(find /usr/local/ -name '*talvo*')" ]
