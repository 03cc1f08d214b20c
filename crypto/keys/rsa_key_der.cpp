#include "crypto/keys/rsa_key_der.h"

#include "crypto/asn/asn_reader.h"

namespace {

/// The numbers of a private key in the order of the encoding.
constexpr CSecureBytes asn_rsa_private_key::*kPrivateParts[] = {
    &asn_rsa_private_key::n, &asn_rsa_private_key::e,  &asn_rsa_private_key::d,  &asn_rsa_private_key::p,
    &asn_rsa_private_key::q, &asn_rsa_private_key::dp, &asn_rsa_private_key::dq, &asn_rsa_private_key::qinv,
};

template <typename Bytes>
bool AddNumber(asn_node* parent, const Bytes& number)
{
    return !number.empty() && asn_add_value(parent, "02", number.data(), number.size(), asn_encode_uint) != nullptr;
}

} // namespace

asn_rsa_public_key* asn_rsa_public_key_init(const void* data, uint64_t length)
{
    const asn_node_ptr tree = asn_parse_single(data, length, "30");
    return asn_make_record<asn_rsa_public_key>([&tree](asn_rsa_public_key& key) {
        CAsnReader numbers(tree.get());
        return asn_read_value(numbers.Take(0x02), asn_decode_uint, &key.modulus) &&
               asn_read_value(numbers.Take(0x02), asn_decode_uint, &key.exponent) && numbers.IsAtEnd();
    });
}

int asn_rsa_public_key_build(const asn_rsa_public_key* key, uint8_t* output)
{
    const asn_node_ptr all(asn_node_new_hex("30"));
    if (key == nullptr || !AddNumber(all.get(), key->modulus) || !AddNumber(all.get(), key->exponent))
        return 0;
    return asn_encode(all.get(), false, output);
}

void asn_rsa_public_key_free(asn_rsa_public_key* key) { delete key; }

asn_rsa_private_key* asn_rsa_private_key_init(const void* data, uint64_t length)
{
    const asn_node_ptr tree = asn_parse_single(data, length, "30");
    return asn_make_record<asn_rsa_private_key>([&tree](asn_rsa_private_key& key) {
        CAsnReader numbers(tree.get());
        int32_t version = -1;
        if (asn_node_get_value(numbers.Take(0x02), &version, asn_decode_int) <= 0 || version != 0)
            return false;
        for (const auto part : kPrivateParts)
            if (!asn_read_value(numbers.Take(0x02), asn_decode_uint, &(key.*part)))
                return false;
        return numbers.IsAtEnd();
    });
}

int asn_rsa_private_key_build(const asn_rsa_private_key* key, uint8_t* output)
{
    const uint32_t version = 0;
    const asn_node_ptr all(asn_node_new_hex("30"));
    if (key == nullptr || asn_add_value(all.get(), "02", &version, sizeof version) == nullptr)
        return 0;
    for (const auto part : kPrivateParts)
        if (!AddNumber(all.get(), key->*part))
            return 0;
    return asn_encode(all.get(), false, output);
}

void asn_rsa_private_key_free(asn_rsa_private_key* key) { delete key; }
