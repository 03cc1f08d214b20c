/// RSA keys of the IAS card.
#include "tests/card/card_rsa.h"
#include "tests/card/card_tlv.h"
#include "tests/card/ias_key.h"

#include <algorithm>

namespace {

// In ascending order, since the constructor turns an algorithm code into an index here.
constexpr size_t kSizes[] = {1024, 1536, 2048, 3072, 4096}; // algorithm codes 11 to 15

// write() and makeObject() walk this one table, so a component that is read in is also the one
// written out under the same identifier.
constexpr struct
{
    uint32_t id;
    Bytes RsaComponents::*member;
} kValues[] = {
    {kRsaModulus, &RsaComponents::modulus},         {kRsaPublicExponent, &RsaComponents::publicExponent},
    {kRsaPrime1, &RsaComponents::prime1},           {kRsaPrime2, &RsaComponents::prime2},
    {kRsaExponent1, &RsaComponents::exponent1},     {kRsaExponent2, &RsaComponents::exponent2},
    {kRsaCoefficient, &RsaComponents::coefficient},
};

// Schemes, in the low four bits of an algorithm.
constexpr uint8_t kPkcs1 = 0x02;
constexpr uint8_t kPss = 0x05;
// Compared with the whole algorithm byte in takes() and decipher(), whereas kPss and kOaep are
// matched against the low four bits.
constexpr uint8_t kDecipherPkcs1 = 0x1A;
constexpr uint8_t kOaep = 0x0D;

class IasRsaKey final : public IasKey
{
public:
    // The slot's algorithm must be 0x11 to 0x15: 0x13, for instance, gives index 2 and so a limit
    // of 2048 bits.
    explicit IasRsaKey(const IasKeySlot& slot) : m_reference(slot.reference), m_slotBits(kSizes[slot.algorithm - 0x11])
    {}

    // Takes either key components, which replace the key, or a size for the next generate(), which
    // drops it. The checks come before m_key or m_newBits change, so a refused object leaves the
    // old state in place.
    void write(const Bytes& object) override
    {
        c_ias_applet_key_rsa given;
        demand(given.decode(object.data(), object.size()), 0x6A80);
        uint32_t newBits = 0;
        const bool isResize = given.get_int(kRsaBits, &newBits);
        const bool isImport =
            std::any_of(std::begin(kValues), std::end(kValues), [&](const auto& value) { return given.has(value.id); });
        demand(!(isResize && isImport), 0x6A80);
        // An object with neither size nor component also ends up here. It drops the key and sets
        // m_newBits to 0, so that rsaBits() falls back to the slot's size.
        if (!isImport) {
            demand(!isResize || isAllowed(newBits), 0x6A80);
            m_key.reset();
            m_newBits = newBits;
            return;
        }

        RsaComponents components;
        for (const auto& value : kValues)
            components.*value.member = valueOf(given, value.id);
        auto key = std::make_unique<CardRsa>();
        // An import names no size, so it is taken from the modulus once the key has loaded: 256
        // bytes are 2048 bits.
        demand(key->load(components) && isAllowed(key->components().modulus.size() * 8), 0x6A80);
        m_key = std::move(key);
    }

    void generate(const Bytes& object, CardRandom& random) override
    {
        c_ias_applet_key_rsa given;
        demand(given.decode(object.data(), object.size()), 0x6A80);
        // 65537, unless the object gives another exponent.
        uint32_t exponent = 0x10001;
        if (given.has(kRsaPublicExponent))
            demand(given.get_int(kRsaPublicExponent, &exponent), 0x6A80);
        auto key = std::make_unique<CardRsa>();
        // The bound comes first because the cast to int must keep the value. The size is that of
        // the key being replaced, if there is one, and the old key stays when generation fails.
        demand(exponent <= INT32_MAX && key->generate(rsaBits(), static_cast<int>(exponent), random), 0x6A80);
        m_key = std::move(key);
    }

    // A stored key carries no kRsaBits, as write() refuses a size beside components. Without a
    // key, a size set for the next generation is kept.
    Bytes save() const override
    {
        if (m_key)
            return encodeObject(makeObject());
        if (m_newBits == 0)
            return {};
        c_ias_applet_key_rsa object;
        object.set_byte(kObjectReference, m_reference);
        object.set_int(kRsaBits, m_newBits);
        return encodeObject(object);
    }

    Bytes publicPart() const override
    {
        // The elements are picked by name because makeObject() also holds the primes and the other
        // private values.
        return encodeObject(makeObject(), {kObjectReference, kKeyPurpose, kRsaModulus, kRsaPublicExponent});
    }

    Bytes publicValue() const override { return m_key ? m_key->components().modulus : Bytes{}; }

    size_t rsaBits() const override
    {
        if (m_key)
            return m_key->components().modulus.size() * 8;
        // m_newBits outlives an import or a generation, but counts again only when there is no
        // key.
        return m_newBits != 0 ? m_newBits : m_slotBits;
    }

    bool takes(uint8_t algorithm) const override
    {
        const uint8_t scheme = algorithm & 0x0F;
        // 0x02 and 0x1A are complete algorithms without a hash. Others need a hash known to
        // hashOf() and one of three schemes; 0x1A couldn't pass that way, as its low bits are
        // 0x0A.
        return algorithm == kPkcs1 || algorithm == kDecipherPkcs1 ||
               (hashOf(algorithm) != nullptr && (scheme == kPkcs1 || scheme == kPss || scheme == kOaep));
    }

    bool isPrivate() const override { return m_key != nullptr; }

    Bytes sign(uint8_t algorithm, const Bytes& hash, CardRandom& random) override
    {
        // Needs a key, see isPrivate(). Algorithm 0x02 names no hash, so MBEDTLS_MD_NONE is passed
        // on.
        const mbedtls_md_type_t type = algorithm == kPkcs1 ? MBEDTLS_MD_NONE : mbedtls_md_get_type(hashOf(algorithm));
        const Bytes signature =
            (algorithm & 0x0F) == kPss ? m_key->signPss(type, hash, random) : m_key->signPkcs1(type, hash, random);
        demand(!signature.empty(), 0x6A80);
        return signature;
    }

    Bytes decipher(uint8_t algorithm, const Bytes& data, CardRandom& random) override
    {
        Bytes plain;
        // The cryptogram must be as long as the modulus; a wrong length is refused before the key
        // is used.
        const bool isRight = data.size() * 8 == rsaBits() &&
                             (algorithm == kDecipherPkcs1
                                  ? m_key->decipherPkcs1(data, plain, random)
                                  : m_key->decipherOaep(mbedtls_md_get_type(hashOf(algorithm)), data, plain, random));
        demand(isRight, 0x6A80);
        return plain;
    }

private:
    // In a slot of 2048 bits, 1024 and 1536 pass; 3072 is too large and 1000 is no listed size.
    bool isAllowed(size_t size) const
    {
        return size <= m_slotBits && std::find(std::begin(kSizes), std::end(kSizes), size) != std::end(kSizes);
    }

    c_ias_applet_key_rsa makeObject() const
    {
        c_ias_applet_key_rsa object;
        object.set_byte(kObjectReference, m_reference);
        object.set_int(kKeyPurpose, kPurposeSignatureKey);
        if (m_key) {
            const RsaComponents components = m_key->components();
            for (const auto& value : kValues) {
                const Bytes& bytes = components.*value.member;
                object.set_bytes(value.id, bytes.data(), bytes.size());
            }
        }
        return object;
    }

    const uint8_t m_reference;
    const size_t m_slotBits;
    uint32_t m_newBits = 0; // set for the next generation
    std::unique_ptr<CardRsa> m_key;
};

} // namespace

std::unique_ptr<IasKey> makeRsaKey(const IasKeySlot& slot) { return std::make_unique<IasRsaKey>(slot); }
