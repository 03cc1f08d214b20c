/// Importing and generating EC keys.
#include "md/containers/curve_values.h"
#include "md/containers/key_placement.h"
#include "md/refusal.h"

namespace {

constexpr uint32_t kSmallestCurveBits = 224;

void RequireAccepted(bool accepted) { require_ias(accepted, kScardInvalidParameter); }

void LoadCurve(const MD_ECC_PARAMS& curve, c_ias_applet_key_ecc& key)
{
    // The name may fill its array without a terminating zero, so its length is bounded by the
    // array.
    RequireAccepted(key.set_bytes(kEccOid, curve.oid, strnlen(curve.oid, sizeof curve.oid)));
    for (const md_curve_value& value : kCurveValues) {
        const std::vector<uint8_t>& bytes = (curve.*value.member).bytes;
        RequireAccepted(key.set_bytes(value.onCard, bytes.data(), bytes.size()));
    }
}

/// Returns the length of a coordinate.
uint64_t LoadCurve(const MD_ECC_PARAMS& curve, CECC& key)
{
    // The same table serves the key for the card and the key for the check, so both get the same
    // six numbers.
    for (const md_curve_value& value : kCurveValues) {
        const std::vector<uint8_t>& bytes = (curve.*value.member).bytes;
        RequireAccepted(key.SetAttribute(value.inSoftware, bytes.data(), bytes.size()));
    }
    uint64_t bits = 0;
    RequireAccepted(key.GetParam(ECC_P_KEY_BITS, &bits) && bits > 0);
    // Rounds up to whole bytes: 256 bits give 32, and 521 bits give 66.
    return (bits + 7) / 8;
}

/// A value that has lost one leading zero gets it back.
CSecureBytes PadPrivateValue(const CByteRun& value, uint64_t coordinateLength)
{
    const auto* bytes = static_cast<const uint8_t*>(value.data);
    // Only a value that is exactly one byte short is padded. For a length of 32, a value of 31
    // bytes gets a zero in front, while one of 30 or 32 bytes goes on as it is.
    CSecureBytes padded(value.size + 1 == coordinateLength ? 1 : 0);
    padded.insert(padded.end(), bytes, bytes + value.size);
    return padded;
}

/// Only a key whose numbers fit together goes to the card.
void LoadCheckedKey(const MD_ECC_KEY_DATA& data, c_ias_applet_key_ecc& key)
{
    // A second copy of the key in software, used only to test the numbers. Until the tests below
    // have passed, nothing is sent to the card: key is just an object in memory.
    CECC check;
    LoadCurve(data.params, key);
    const uint64_t coordinateLength = LoadCurve(data.params, check);
    if (IsGiven(data.point))
        RequireAccepted(check.SetAttribute(ECC_A_PUBLIC_POINT, data.point.data, data.point.size) &&
                        key.set_bytes(kEccPublicPoint, data.point.data, data.point.size));
    if (IsGiven(data.privateValue)) {
        const CSecureBytes padded = PadPrivateValue(data.privateValue, coordinateLength);
        // The software key takes the value as it was given, the card's key the padded one. Both
        // stand for the same number.
        RequireAccepted(check.SetAttribute(ECC_A_PRIVATE_VALUE, data.privateValue.data, data.privateValue.size) &&
                        key.set_bytes(kEccPrivateValue, padded.data(), padded.size()));
    }
    // Each part is optional and is tested only if given, after all the given parts are loaded.
    if (IsGiven(data.point) && !check.CheckPublicKey())
        Refuse(kScardInvalidParameter, "Invalid ECC public key components.\n");
    if (IsGiven(data.privateValue) && !check.CheckPrivateKey())
        Refuse(kScardInvalidParameter, "Invalid ECC private key components.\n");
}

bool IsRemapped(const md_key_slot& slot, const MD_ECC_PARAMS& curve)
{
    const s_ias_key_kind kind = key_kind_by_algorithm(slot.algorithm);
    // True when a larger slot holds a smaller curve, which shows in the length of the generator.
    // An uncompressed generator of a 256-bit curve has 65 bytes, fewer than a public point of a
    // 384-bit slot, so that pair is remapped. A slot of 224 bits or less never is.
    return slot.IsEcc() && kind.bits > kSmallestCurveBits && curve.g.bytes.size() < kind.get_public_length();
}

} // namespace

bool CKeyPlacement::Import(const MD_ECC_KEY_DATA& data)
{
    c_ias_applet_key_ecc key;
    m_slot.Address(key);
    // LoadCheckedKey reads all the curve's numbers, so incomplete data is refused first.
    RequireAccepted(CMDWrapper::IsComplete(&data));
    LoadCheckedKey(data, key);
    RunImport([&] { return m_applet.put_data_update(key, IsGiven(data.privateValue)); });
    return IsRemapped(m_slot, data.params);
}

bool CKeyPlacement::Generate(const MD_ECC_KEY_DATA& data)
{
    c_ias_applet_key_ecc key;
    m_slot.Address(key);
    const bool takesCurve = m_slot.Allows(kKeyMayBeImported); // other slots have one curve for ever
    if (takesCurve) {
        // Only the curve is needed here. A point or a private value in data is neither checked nor
        // used.
        RequireAccepted(CMDWrapper::IsComplete(&data.params));
        LoadCurve(data.params, key);
        // The curve must be in the slot before the generation starts, since the new key is made on
        // it.
        require_ias(m_applet.put_data_update(key, true), m_applet);
    }
    RunGeneration([&] { require_ias(GenerateKeyPair(key), m_applet); });
    // A slot with a fixed curve ignores the one in data, so it is never reported as remapped,
    // whatever the caller passed.
    return takesCurve && IsRemapped(m_slot, data.params);
}
