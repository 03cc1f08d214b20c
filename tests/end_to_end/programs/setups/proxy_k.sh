# The proxy with its sample settings, and edition K behind it.
# shellcheck shell=bash disable=SC1091,SC2034,SC2154
source "$here/setups/k.sh"
stories=(openssl signature_pin)
module=/usr/local/lib/libtalvoproxyp11.so
