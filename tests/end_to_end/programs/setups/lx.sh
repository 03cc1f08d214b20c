# Edition LX with its own card.
# shellcheck shell=bash disable=SC1091,SC2034,SC2154
source "$here/setups/k.sh"
stories=(gnutls)
module=/usr/local/lib/libtalvolxcm11.so
cards=("ias --set edition=LX")
