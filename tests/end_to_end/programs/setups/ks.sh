# Edition KS with its own card.
# shellcheck shell=bash disable=SC1091,SC2034,SC2154
source "$here/setups/k.sh"
stories=(gnutls signature_pin)
module=/usr/local/lib/libtalvokscm11.so
cards=("ias --set edition=KS")
