/// A key slot of the IAS card, and the key in it.
#pragma once

#include "tests/card/card_command.h"
#include "tests/card/card_crypto.h"

#include <mbedtls/md.h>

#include <memory>

// What a slot is for.
constexpr uint8_t kUsageSign = 0x01;
constexpr uint8_t kUsageDecipher = 0x02;
constexpr uint8_t kUsageNonRepudiation = 0x08;
constexpr uint8_t kUsageGenerate = 0x10;
constexpr uint8_t kUsageImport = 0x20;
constexpr uint8_t kSignatureOnly = kUsageSign | kUsageNonRepudiation | kUsageGenerate;

constexpr uint8_t kNoEnvironment = 0xFF;

/// As the card's maker set it up; a record of the key information file.
struct IasKeySlot
{
    uint8_t reference;
    uint8_t algorithm;
    uint8_t usage;
    uint8_t environment;
    uint8_t signatureEnvironment;
};

/// Objects come and go encoded. What doesn't fit is refused with a status word.
class IasKey
{
public:
    virtual ~IasKey() = default;

    /// By what it holds: nothing deletes the key, a size or a curve prepares the slot, key values are imported.
    virtual void write(const Bytes& object) = 0;
    virtual void generate(const Bytes& object, CardRandom& random) = 0;

    /// Whole, as `write` takes it; empty for an untouched slot.
    virtual Bytes save() const = 0;
    virtual Bytes publicPart() const = 0;
    /// Modulus or point; empty without a key.
    virtual Bytes publicValue() const = 0;
    /// The size in which an RSA key would be generated.
    virtual size_t rsaBits() const { return 0; }

    /// Whether the algorithm of a signature or confidentiality template goes with this key.
    virtual bool takes(uint8_t algorithm) const = 0;
    virtual bool isPrivate() const = 0;
    virtual Bytes sign(uint8_t algorithm, const Bytes& hash, CardRandom& random) = 0;
    virtual Bytes decipher(uint8_t algorithm, const Bytes& data, CardRandom& random) = 0;
};

std::unique_ptr<IasKey> makeRsaKey(const IasKeySlot& slot);
std::unique_ptr<IasKey> makeEcKey(const IasKeySlot& slot);

/// The hash that an algorithm names in its high four bits; null for none or an unknown one.
const mbedtls_md_info_t* hashOf(uint8_t algorithm);
