/// Importing and generating RSA keys.
#include "crypto/keys/rsa_key.h"
#include "md/containers/key_placement.h"
#include "md/refusal.h"

#include <limits>

namespace {

// Big-endian 65537: 0x01 * 65536 + 0x00 * 256 + 0x01.
constexpr uint8_t kPublicExponent[] = {0x01, 0x00, 0x01};

// How a card refuses to generate a long key that it could import.
constexpr uint16_t kStatusConditionsNotSatisfied = 0x6985;
constexpr bool IsLongKey(uint64_t bits) { return bits == 3072 || bits == 4096; }

/// The card computes with these; the private exponent is not among them.
constexpr struct
{
    // Each row ties one number of the caller's data to its name on the card and its name in the
    // software check, so both sides are loaded from the same bytes.
    CByteRun MD_RSA_KEY_DATA::*member;
    e_ias_applet_value onCard;
    rsa_id inSoftware;
} kComponents[] = {
    {&MD_RSA_KEY_DATA::publicExponent, kRsaPublicExponent, RSA_A_PUBLIC_EXPONENT},
    {&MD_RSA_KEY_DATA::modulus, kRsaModulus, RSA_A_MODULUS},
    {&MD_RSA_KEY_DATA::prime1, kRsaPrime1, RSA_A_PRIME_1},
    {&MD_RSA_KEY_DATA::prime2, kRsaPrime2, RSA_A_PRIME_2},
    {&MD_RSA_KEY_DATA::exponent1, kRsaExponent1, RSA_A_EXPONENT_1},
    {&MD_RSA_KEY_DATA::exponent2, kRsaExponent2, RSA_A_EXPONENT_2},
    {&MD_RSA_KEY_DATA::coefficient, kRsaCoefficient, RSA_A_COEFFICIENT},
};

/// Only a key whose numbers fit together goes to the card.
void LoadCheckedKey(const MD_RSA_KEY_DATA& data, c_ias_applet_key_rsa& key)
{
    // Fills a software key and the card's key object side by side. The private exponent goes into
    // the software key only, where the check needs it.
    CRSA check;
    for (const auto& component : kComponents) {
        const CByteRun& value = data.*component.member;
        require_ias(check.SetAttribute(component.inSoftware, value.data, value.size) &&
                        key.set_bytes(component.onCard, value.data, value.size),
                    kScardInvalidParameter);
    }
    require_ias(check.SetAttribute(RSA_A_PRIVATE_EXPONENT, data.privateExponent.data, data.privateExponent.size),
                kScardInvalidParameter);
    if (!check.CheckPrivateKey())
        Refuse(kScardInvalidParameter, "Invalid RSA key components.\n");
}

bool IsRemapped(const md_key_slot& slot, const MD_RSA_KEY_DATA& data)
{
    // Compares the kind for the key's bits with the slot's algorithm. A 1024-bit key in a slot for
    // 2048 bits gives a different kind, so the key map entry will be flagged as remapped.
    return key_kind_by_bits(kKeyKindRsa, data.keyBits).algorithm != slot.algorithm;
}

} // namespace

bool CKeyPlacement::Import(const MD_RSA_KEY_DATA& data)
{
    c_ias_applet_key_rsa key;
    m_slot.Address(key);
    // Checked before the hooks run, so numbers that don't fit together are refused without
    // announcing an import.
    LoadCheckedKey(data, key);
    RunImport([&] { return m_applet.put_data_update(key); });
    return IsRemapped(m_slot, data);
}

bool CKeyPlacement::Generate(const MD_RSA_KEY_DATA& data)
{
    // The size is narrowed to 16 bits for resize below. Without this limit 65536 would arrive
    // there as 0.
    require_ias(data.keyBits <= std::numeric_limits<uint16_t>::max(), kScardInvalidParameter);
    c_ias_applet_key_rsa key;
    m_slot.Address(key);
    require_ias(key.set_bytes(kRsaPublicExponent, kPublicExponent, sizeof kPublicExponent), kErrorNotEnoughMemory);
    RunGeneration([&] {
        // A slot that allows import is set to the wanted size before generation, since the key
        // object itself carries no size, only the reference and the public exponent.
        if (m_slot.Allows(kKeyMayBeImported)) // other slots have one size for ever
            require_ias(m_applet.resize(key, static_cast<uint16_t>(data.keyBits)), m_applet);
        if (GenerateKeyPair(key))
            return;
        // For 4096 bits and status 0x6985 both halves are false and kScardUnexpected is thrown.
        // For 2048 bits with the same status, or a long key with another status, control passes on
        // and the applet's own error is thrown.
        require_ias(m_applet.get_last_sw() != kStatusConditionsNotSatisfied || !IsLongKey(data.keyBits),
                    kScardUnexpected);
        throw c_ias_exception(m_applet.get_last_error());
    });
    return IsRemapped(m_slot, data);
}
