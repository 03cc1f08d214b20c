#include "tests/card/ias_keys.h"

#include "tests/card/card_tlv.h"

#include <algorithm>

namespace {

constexpr uint8_t kUserPin = 0x81;

constexpr uint8_t kRsa = 0x10;
bool isRsa(const IasKeySlot& slot) { return slot.algorithm & kRsa; }

} // namespace

const mbedtls_md_info_t* hashOf(uint8_t algorithm)
{
    switch (algorithm >> 4) {
    case 1:
        return mbedtls_md_info_from_type(MBEDTLS_MD_SHA1);
    case 3:
        return mbedtls_md_info_from_type(MBEDTLS_MD_SHA224);
    case 4:
        return mbedtls_md_info_from_type(MBEDTLS_MD_SHA256);
    case 5:
        return mbedtls_md_info_from_type(MBEDTLS_MD_SHA384);
    case 6:
        return mbedtls_md_info_from_type(MBEDTLS_MD_SHA512);
    default:
        return nullptr;
    }
}

IasKeys::IasKeys(IasAccess& access, CardRandom& random, const IasProfile& profile)
    : m_access(access), m_random(random), m_layout(profile.layout), m_generatesLongRsa(profile.longRsaGeneration),
      m_slots(profile.keySlots)
{
    for (const IasKeySlot& slot : m_slots)
        m_keys[slot.reference] = isRsa(slot) ? makeRsaKey(slot) : makeEcKey(slot);
}

Bytes IasKeys::information() const
{
    const bool hasSignaturePin = m_layout > 1;
    Bytes content{static_cast<uint8_t>(hasSignaturePin ? 2 : 1)};
    for (const IasKeySlot& slot : m_slots) {
        content += {slot.reference, slot.algorithm, slot.usage, slot.environment};
        if (hasSignaturePin)
            content.push_back(slot.signatureEnvironment);
    }
    return content;
}

const IasKeySlot& IasKeys::slotOf(uint8_t reference) const
{
    const auto slot = std::find_if(m_slots.begin(), m_slots.end(),
                                   [reference](const IasKeySlot& row) { return row.reference == reference; });
    demand(slot != m_slots.end(), 0x6A88);
    return *slot;
}

/// Refuses an object that isn't of the kind of its slot.
const IasKeySlot& IasKeys::slotOf(const Bytes& object) const
{
    const bool isRsaObject = !elementAt(object, "FF25").empty();
    const Bytes reference = valueAt(object, isRsaObject ? "FF25/83" : "FF26/83");
    demand(reference.size() == 1, 0x6A80);
    const IasKeySlot& slot = slotOf(reference[0]);
    demand(isRsa(slot) == isRsaObject, 0x6A88);
    return slot;
}

Bytes IasKeys::read(const Bytes& request) const { return m_keys.at(slotOf(request).reference)->publicPart(); }

void IasKeys::write(const Bytes& object)
{
    demand(m_access.session, 0x6982);
    const IasKeySlot& slot = slotOf(object);
    demand(m_access.isUserVerified(slot.environment) || m_access.isVerified(kAdministratorPin), 0x6982);
    demand(slot.usage & kUsageImport, 0x6985);
    m_keys.at(slot.reference)->write(object);
}

uint8_t IasKeys::generate(const Bytes& object)
{
    demand(m_access.session, 0x6982);
    const IasKeySlot& slot = slotOf(object);
    IasKey& key = *m_keys.at(slot.reference);
    demand(m_access.isUserVerified(slot.environment), 0x6982);
    demand(slot.usage & kUsageGenerate, 0x6985);
    demand(key.rsaBits() <= 2048 || m_generatesLongRsa, 0x6985);
    key.generate(object, m_random);
    return slot.reference;
}

CardAnswer IasKeys::manageEnvironment(const CardCommand& command)
{
    demand(command.p1 == 0x41 && (command.p2 == 0xB6 || command.p2 == 0xB8), 0x6A86);
    const Bytes algorithm = valueAt(command.data, "80");
    const Bytes reference = valueAt(command.data, "83");
    demand(algorithm.size() == 1 && reference.size() == 1, 0x6A80);
    const bool isSignature = command.p2 == 0xB6;
    const bool signs = (algorithm[0] & 0x0F) < 0x0A;
    demand(signs == isSignature && m_keys.at(slotOf(reference[0]).reference)->takes(algorithm[0]), 0x6A80);
    (isSignature ? m_signature : m_confidentiality) = Template{algorithm[0], reference[0]};
    return {};
}

CardAnswer IasKeys::setHash(const CardCommand& command)
{
    // The length is one plain byte, also above 7F.
    const Bytes& data = command.data;
    demand(data.size() > 2 && data[0] == 0x90 && data[1] == data.size() - 2, 0x6A80);
    m_hash = slice(data, 2, data.size() - 2);
    return {};
}

IasKey& IasKeys::chosenKey(const Template& chosen, uint8_t usage)
{
    demand(m_access.session, 0x6982);
    demand(chosen.key != 0, 0x6985);
    const IasKeySlot& slot = slotOf(chosen.key);
    const bool asksSignaturePin = usage == kUsageSign && m_layout > 1 && slot.signatureEnvironment != kNoEnvironment;
    demand(m_access.isUserVerified(asksSignaturePin ? slot.signatureEnvironment : slot.environment), 0x6982);
    IasKey& key = *m_keys.at(chosen.key);
    demand((slot.usage & usage) && key.isPrivate(), 0x6985);
    return key;
}

CardAnswer IasKeys::sign(const CardCommand&)
{
    IasKey& key = chosenKey(m_signature, kUsageSign);
    const Bytes hash = std::exchange(m_hash, {});
    demand(!hash.empty(), 0x6985);
    const mbedtls_md_info_t* type = hashOf(m_signature.algorithm);
    demand(type == nullptr || hash.size() == mbedtls_md_get_size(type), 0x6A80);
    const Bytes signature = key.sign(m_signature.algorithm, hash, m_random);
    // Without a signature PIN, the user's PIN is asked for again after each signature.
    if (m_layout == 1 && slotOf(m_signature.key).usage == kSignatureOnly)
        m_access.verifiedPins.erase(kUserPin);
    return signature;
}

CardAnswer IasKeys::decipher(const CardCommand& command)
{
    IasKey& key = chosenKey(m_confidentiality, kUsageDecipher);
    demand(command.data.size() > 1 && command.data[0] == 0x81, 0x6A80);
    return key.decipher(m_confidentiality.algorithm, slice(command.data, 1, command.data.size() - 1), m_random);
}

void IasKeys::forgetTemplates()
{
    m_signature = {};
    m_confidentiality = {};
    m_hash.clear();
}

std::map<uint8_t, Bytes> IasKeys::save() const
{
    std::map<uint8_t, Bytes> saved;
    for (const auto& [reference, key] : m_keys)
        if (Bytes object = key->save(); !object.empty())
            saved[reference] = std::move(object);
    return saved;
}

bool IasKeys::load(uint8_t reference, const Bytes& saved)
{
    try {
        demand(slotOf(saved).reference == reference, 0x6A80);
        m_keys.at(reference)->write(saved);
        return true;
    } catch (const CardRefusal&) {
        return false;
    }
}
