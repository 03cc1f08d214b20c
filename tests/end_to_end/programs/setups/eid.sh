# The older module with an eiD card.
# shellcheck shell=bash disable=SC2034
stories=(gnutls java nss openssh openssl pins)
module=/usr/local/lib/libtalvocm11.so
cards=("eid")
key_kinds=(rsa)
pin=1234
puk=12345678
last_refusal="PIN locked"
