/// EC keys of the IAS card.
#include "tests/card/card_tlv.h"
#include "tests/card/ias_key.h"

#include <algorithm>

namespace {

// The position is the algorithm code less 0x21, so 0x22 is the second row, SECP256R1. The order
// also serves as the order of size in findCurve; a new curve has to keep to both.
constexpr struct
{
    mbedtls_ecp_group_id id;
    const char* oid;
} kCurves[] = {
    // algorithm codes 21 to 25
    {MBEDTLS_ECP_DP_SECP224R1, "1.3.132.0.33"}, {MBEDTLS_ECP_DP_SECP256R1, "1.2.840.10045.3.1.7"},
    {MBEDTLS_ECP_DP_SECP384R1, "1.3.132.0.34"}, {MBEDTLS_ECP_DP_BP512R1, "1.3.36.3.3.2.8.1.1.13"},
    {MBEDTLS_ECP_DP_SECP521R1, "1.3.132.0.35"},
};

// Pairs each field of a key object with the member that holds the same number, for comparing a
// given curve as well as for writing one.
constexpr struct
{
    uint32_t id;
    Bytes CurveParameters::*member;
} kParameters[] = {
    {kEccP, &CurveParameters::p}, {kEccA, &CurveParameters::a},         {kEccB, &CurveParameters::b},
    {kEccG, &CurveParameters::g}, {kEccOrder, &CurveParameters::order}, {kEccCofactor, &CurveParameters::cofactor},
};

constexpr uint8_t kEcdsa = 0x04;

/// Without leading zeros: numbers come with and without them.
Bytes trim(const Bytes& number)
{
    // 00 00 7F 00 becomes 7F 00, and a number of zeros only becomes empty. A private value of
    // zeros therefore counts as none.
    return Bytes(std::find_if(number.begin(), number.end(), [](uint8_t byte) { return byte != 0; }), number.end());
}

// One slot with at most one key. An empty m_point means that there is no key, an empty m_private
// that the card can't sign with it. m_curve starts as the slot's curve and may become a smaller
// one through write.
class IasEcKey final : public IasKey
{
public:
    // The algorithm has to be 0x21 to 0x25, as the difference is used as an index into kCurves
    // unchecked.
    explicit IasEcKey(const IasKeySlot& slot)
        : m_reference(slot.reference), m_slotCurve(slot.algorithm - 0x21), m_curve(m_slotCurve)
    {}

    // All checks come before the three assignments at the end, so a refused object leaves the old
    // key in place.
    void write(const Bytes& object) override
    {
        c_ias_applet_key_ecc given;
        demand(given.decode(object.data(), object.size()), 0x6A80);
        const Bytes privateValue = trim(valueOf(given, kEccPrivateValue));
        Bytes point = valueOf(given, kEccPublicPoint);
        size_t curve = m_slotCurve;
        // An object without any curve parameter empties the slot: the curve goes back to the
        // slot's own and both values are cleared. A key value without its curve is an error.
        const bool isDeletion = std::none_of(std::begin(kParameters), std::end(kParameters),
                                             [&](const auto& parameter) { return given.has(parameter.id); });
        if (isDeletion)
            demand(privateValue.empty() && point.empty(), 0x6A80);
        else
            curve = findCurve(given);

        const mbedtls_ecp_group_id id = kCurves[curve].id;
        if (!privateValue.empty()) {
            // An empty point means that the private value doesn't suit the curve. A point that
            // came along must equal the computed one; if none came, the computed one is kept.
            const Bytes own = publicPoint(id, privateValue);
            demand(!own.empty() && (point.empty() || point == own), 0x6A80);
            point = own;
        }
        // A curve with neither value passes too. It leaves the slot empty but sets the curve for
        // the next generate.
        demand(point.empty() || isOnCurve(id, point), 0x6A80);
        m_curve = curve;
        m_private = privateValue;
        m_point = point;
    }

    // Uses the curve last written to the slot, not necessarily the slot's own.
    void generate(const Bytes&, CardRandom& random) override
    {
        m_private = drawPrivateValue(kCurves[m_curve].id, random);
        m_point = publicPoint(kCurves[m_curve].id, m_private);
    }

    Bytes save() const override
    {
        // Nothing needs saving for an empty slot on its own curve. An empty slot with another
        // curve is still written, or generate would use the wrong one after loading.
        if (m_point.empty() && m_curve == m_slotCurve)
            return {};
        c_ias_applet_key_ecc object;
        fill(object, true);
        if (!m_private.empty())
            object.set_bytes(kEccPrivateValue, m_private.data(), m_private.size());
        return encodeObject(object);
    }

    Bytes publicPart() const override
    {
        c_ias_applet_key_ecc object;
        // An empty slot shows just its reference and purpose, without a curve.
        fill(object, !m_point.empty());
        return encodeObject(object);
    }

    Bytes publicValue() const override { return m_point; }

    bool takes(uint8_t algorithm) const override
    {
        // The low half of the byte has to be 4, and the whole must name a known hash.
        return (algorithm & 0x0F) == kEcdsa && hashOf(algorithm) != nullptr;
    }

    bool isPrivate() const override { return !m_private.empty(); }

    Bytes sign(uint8_t, const Bytes& hash, CardRandom& random) override
    {
        // The hash arrives finished, so the algorithm plays no part any more.
        return ecdsaSign(kCurves[m_curve].id, m_private, hash, &random);
    }

    Bytes decipher(uint8_t, const Bytes&, CardRandom&) override { throw CardRefusal(0x6985); }

private:
    /// One of the card's own, not larger than the slot is made for.
    size_t findCurve(const c_ias_applet_key_ecc& given) const
    {
        // The slot's own position is the last one tried: a slot for 0x23 takes the first three
        // curves and refuses the other two. All six parameters must agree, leading zeros aside.
        for (size_t curve = 0; curve <= m_slotCurve; ++curve) {
            const CurveParameters known = curveParameters(kCurves[curve].id);
            if (std::all_of(std::begin(kParameters), std::end(kParameters), [&](const auto& parameter) {
                    return trim(valueOf(given, parameter.id)) == trim(known.*parameter.member);
                }))
                return curve;
        }
        throw CardRefusal(0x6A80);
    }

    // Leaves out the private value, as publicPart hands the result to the host; save adds it
    // itself.
    void fill(c_ias_applet_key_ecc& object, bool withCurve) const
    {
        object.set_byte(kObjectReference, m_reference);
        object.set_int(kKeyPurpose, kPurposeSignatureKey);
        if (!withCurve)
            return;
        const std::string oid = kCurves[m_curve].oid;
        // The identifier is stored as its dotted text, not in DER.
        object.set_bytes(kEccOid, oid.data(), oid.size());
        const CurveParameters parameters = curveParameters(kCurves[m_curve].id);
        for (const auto& parameter : kParameters) {
            const Bytes& value = parameters.*parameter.member;
            object.set_bytes(parameter.id, value.data(), value.size());
        }
        if (!m_point.empty())
            object.set_bytes(kEccPublicPoint, m_point.data(), m_point.size());
    }

    const uint8_t m_reference;
    const size_t m_slotCurve;
    size_t m_curve;
    Bytes m_private; // without leading zeros
    Bytes m_point;
};

} // namespace

std::unique_ptr<IasKey> makeEcKey(const IasKeySlot& slot) { return std::make_unique<IasEcKey>(slot); }
