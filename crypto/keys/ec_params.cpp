#include "crypto/keys/ec_params.h"

#include "common/bytes/hex_text.h"
#include "crypto/asn/asn_reader.h"
#include "crypto/keys/ec_curve_table.h"

#include <cstring>

namespace {

constexpr const char* kPrimeField = "1.2.840.10045.1.1";

bool ReadExplicit(const asn_node* sequence, asn_ec_params& params)
{
    CAsnReader all(sequence);
    const bool has_version = all.Take(0x02) != nullptr;

    CAsnReader field(all.Take(0x30));
    const bool has_field =
        field.Take(0x06) != nullptr && asn_read_value(field.Take(0x02), asn_decode_uint, &params.p) && field.IsAtEnd();

    CAsnReader curve(all.Take(0x30));
    const bool has_curve = asn_read_value(curve.Take(0x04), asn_decode_octets, &params.a) &&
                           asn_read_value(curve.Take(0x04), asn_decode_octets, &params.b);
    curve.Take(0x03); // the seed, which nobody needs

    if (!has_version || !has_field || !has_curve || !curve.IsAtEnd() ||
        !asn_read_value(all.Take(0x04), asn_decode_octets, &params.g) ||
        !asn_read_value(all.Take(0x02), asn_decode_uint, &params.n))
        return false;
    return all.IsAtEnd() || (asn_read_value(all.Take(0x02), asn_decode_uint, &params.h.emplace()) && all.IsAtEnd());
}

bool IsComplete(const asn_ec_params& params)
{
    return !params.p.empty() && !params.a.empty() && !params.b.empty() && !params.g.empty() && !params.n.empty() &&
           (!params.h || !params.h->empty());
}

bool IsSame(const char* hex, const std::vector<uint8_t>& value)
{
    return strlen(hex) == 2 * value.size() && FromHexText(hex) == value;
}

bool IsSame(const asn_ec_curve& curve, const asn_ec_params& params)
{
    return IsSame(curve.p, params.p) && IsSame(curve.a, params.a) && IsSame(curve.b, params.b) &&
           IsSame(curve.g, params.g) && IsSame(curve.n, params.n) && (!params.h || IsSame(curve.h, *params.h));
}

asn_node* AddBytes(asn_node* parent, const char* identifier, const std::vector<uint8_t>& value, asn_encoder encoder)
{
    return asn_add_value(parent, identifier, value.data(), value.size(), encoder);
}

} // namespace

asn_ec_params* asn_ec_params_init(const void* data, uint64_t length)
{
    const asn_node_ptr tree(asn_parse(data, length));
    return asn_node_next(tree.get()) == nullptr ? asn_ec_params_from_node(tree.get()) : nullptr;
}

asn_ec_params* asn_ec_params_from_node(const asn_node* node)
{
    char oid[kBerOidTextSize];
    if (asn_read_oid(node, oid))
        return asn_ec_params_from_curve(asn_ec_curve_by_oid_text(oid));
    if (!asn_node_is_hex(node, "30"))
        return nullptr;
    return asn_make_record<asn_ec_params>([node](asn_ec_params& params) { return ReadExplicit(node, params); });
}

asn_ec_params* asn_ec_params_from_curve(uint32_t curve_id)
{
    const asn_ec_curve* curve = asn_ec_find_curve(curve_id);
    if (curve == nullptr)
        return nullptr;
    return asn_make_record<asn_ec_params>([curve](asn_ec_params& params) {
        params = {FromHexText(curve->p), FromHexText(curve->a), FromHexText(curve->b),
                  FromHexText(curve->g), FromHexText(curve->n), FromHexText(curve->h)};
        return true;
    });
}

void asn_ec_params_free(asn_ec_params* params) { delete params; }

int asn_ec_params_build(const asn_ec_params* params, uint8_t* output)
{
    if (params == nullptr || !IsComplete(*params))
        return 0;
    const uint32_t version = 1;
    const asn_node_ptr all(asn_node_new_hex("30"));
    bool built = asn_add_value(all.get(), "02", &version, sizeof version) != nullptr;

    asn_node* field = asn_add(all.get(), "30");
    built = built && asn_add_value(field, "06", kPrimeField, strlen(kPrimeField)) != nullptr &&
            AddBytes(field, "02", params->p, asn_encode_uint) != nullptr;

    asn_node* curve = asn_add(all.get(), "30");
    built = built && AddBytes(curve, "04", params->a, asn_encode_octets) != nullptr &&
            AddBytes(curve, "04", params->b, asn_encode_octets) != nullptr &&
            AddBytes(all.get(), "04", params->g, asn_encode_octets) != nullptr &&
            AddBytes(all.get(), "02", params->n, asn_encode_uint) != nullptr &&
            (!params->h || AddBytes(all.get(), "02", *params->h, asn_encode_uint) != nullptr);
    return built ? asn_encode(all.get(), false, output) : 0;
}

uint32_t asn_ec_params_find_curve(const asn_ec_params* params)
{
    if (params == nullptr || !IsComplete(*params))
        return kEcCurveBadInput;
    for (const asn_ec_curve& curve : asn_ec_curve_table)
        if (IsSame(curve, *params))
            return curve.id;
    return kEcCurveNone;
}
