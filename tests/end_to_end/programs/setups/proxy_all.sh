# The proxy with its sample settings, and a card for each of the four card modules.
# shellcheck shell=bash disable=SC1091,SC2034,SC2154
source "$here/setups/proxy_k.sh"
stories=(every_card)
cards=("ias --set edition=KS" "ias --set edition=LX" "eid" "ias")
