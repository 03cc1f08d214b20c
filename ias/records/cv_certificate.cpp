/*
 * Takes a card-verifiable certificate apart and checks it against the root key. The constructor
 * finds the signed body and the signature, then reads holder, public point and curve out of the
 * body alone. It does not check the signature, so a caller must not rely on these values before
 * check_signature has returned without throwing. EC keys for the software are set up here too,
 * with the same lookup from domain parameters to a curve of the table.
 */
#include "ias/records/cv_certificate.h"

#include "crypto/asn/asn_reader.h"
#include "crypto/keys/ec_curve_table.h"
#include "crypto/keys/ec_params.h"
#include "deployment_keys.h"
#include "ias/ias_exception.h"

namespace {

constexpr const char* kRootCurve = "1.2.840.10045.3.1.7"; // P-256

CByteRun find_value(const c_tlv& tlv, const char* path)
{
    CByteRun run = {nullptr, 0};
    run.data = tlv.find_value(path, &run.size);
    require_ias(run.data != nullptr, kNteNotFound);
    return run;
}

std::vector<uint8_t> get_bytes(const c_tlv& tlv, const char* path)
{
    const CByteRun run = find_value(tlv, path);
    const auto* bytes = static_cast<const uint8_t*>(run.data);
    return {bytes, bytes + run.size};
}

uint32_t find_curve(const asn_ec_params* params)
{
    // Unknown and malformed parameters end in the same error.
    const uint32_t curve = asn_ec_params_find_curve(params);
    require_ias(curve != kEcCurveNone && curve != kEcCurveBadInput, kNteBadKey);
    return curve;
}

} // namespace

bool is_signed_by_root(CByteRun data, CByteRun signature)
{
    CECC key;
    // The length comes first, so only 64 bytes ever reach the verification. A key that can't be
    // set up gives false as well, just like a wrong signature.
    return signature.size == kRootSignatureLength && key.SetParamString(ECC_P_CURVE_OID, kRootCurve) &&
           key.SetAttribute(ECC_A_PUBLIC_POINT, deployment::kCardRootKey, sizeof deployment::kCardRootKey) &&
           key.SetParam(KEY_P_MECHANISM, KEY_MECH_ECDSA | DIGEST_SHA256) && key.Init(KEY_OP_VERIFY) &&
           key.Process(data.data, data.size, signature.data, signature.size);
}

c_ias_cv_certificate::c_ias_cv_certificate(const void* data, uint64_t length)
{
    uint64_t size = 0;
    m_element.set_data(data, length, 1);
    // The element must start at the first byte and fill the input: bytes in front of it or behind
    // it are refused.
    require_ias(m_element.find_item("7F21", &size) == m_element.get_data() && size == length && length > 0,
                kNteBadData);
    m_value = find_value(m_element, "7F21");
    m_signature = find_value(m_element, "7F21/5F37");
    // The item, not its value: the signature also covers the tag and length of 7F4E.
    m_body.data = m_element.find_item("7F21/7F4E", &m_body.size);
    require_ias(m_body.data != nullptr, kNteNotFound);

    // All that follows is signed.
    const c_tlv body(m_body.data, m_body.size, 0);
    // The paths begin with 7F4E again because the body still has its own header.
    m_holder = find_value(body, "7F4E/5F20");
    m_public_point = find_value(body, "7F4E/7F49/86");
    // The certificate spells its domain parameters out, and 86 among them is the point read above.
    // All six must be there, or get_bytes throws.
    const asn_ec_params params{get_bytes(body, "7F4E/7F49/81"), get_bytes(body, "7F4E/7F49/82"),
                               get_bytes(body, "7F4E/7F49/83"), get_bytes(body, "7F4E/7F49/84"),
                               get_bytes(body, "7F4E/7F49/85"), get_bytes(body, "7F4E/7F49/87")};
    m_curve = find_curve(&params);
}

void c_ias_cv_certificate::check_signature() const
{
    require_ias(is_signed_by_root(m_body, m_signature), kNteBadSignature);
}

void set_curve(CECC& key, uint32_t curve)
{
    require_ias(key.SetParamString(ECC_P_CURVE_OID, asn_ec_curve_oid(curve)), kNteBadKey);
}

void load_private_key(CECC& key, CByteRun der)
{
    const asn_node_ptr tree = asn_parse_single(der.data, der.size, "30");
    CAsnReader all(tree.get());
    all.Take(0x02); // version
    CSecureBytes value;
    // The private value stands in front of the parameters but can only be set once the curve is
    // known, so it waits in secure memory.
    require_ias(asn_read_value(all.Take(0x04), asn_decode_octets, &value), kNteBadKey);
    const asn_ec_params_ptr params(asn_ec_params_from_node(asn_node_child(all.Take(0xA0))));
    set_curve(key, find_curve(params.get()));
    require_ias(key.SetAttribute(ECC_A_PRIVATE_VALUE, value.data(), value.size()) && key.CheckPrivateKey(), kNteBadKey);
}
