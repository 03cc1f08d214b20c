# Edition K with its usual card.
# shellcheck shell=bash disable=SC2034
stories=(gnutls java nss openssh openssl pins signature_pin demo)
module=/usr/local/lib/libtalvokcm11.so
cards=("ias")
key_kinds=(rsa p256)
pin=1234
puk=12345678
signature_pin=123456
