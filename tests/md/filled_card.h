/// A wrapped card with its user logged in, and the steps by which a token puts files and keys on it.
#pragma once

#include "tests/md/wrapped_card.h"

/// An RSA key in software; the same for the same size.
class RsaTestKey
{
public:
    explicit RsaTestKey(unsigned bits);
    /// Points into this object.
    MD_RSA_KEY_DATA data() const;

private:
    unsigned m_bits;
    std::vector<Bytes> m_numbers; // in the order of the record
};

/// An EC key in software, on the curve that the card has for its size: 224, 256, 384, 512 or 521.
struct EcTestKey
{
    explicit EcTestKey(unsigned bits, Bytes value = Bytes(28, 0x5A));
    /// Points into this object.
    MD_ECC_KEY_DATA data() const;

    unsigned bits;
    Bytes privateValue;
    Bytes point;
    MD_ECC_PARAMS curve;
};

inline Bytes bytesOf(const CBuffer& buffer) { return Bytes(buffer.GetData(), buffer.GetData() + buffer.GetLength()); }

/// Bytes that don't compress; the same for the same length.
Bytes noise(size_t length);

/// `usage` has the bits of a key slot.
MD_CONTAINER_INFO containerRequest(uint8_t family, uint64_t bits, uint8_t usage);

constexpr uint8_t kImportedExchangeKey = kUsageDecipher | kUsageImport;
constexpr uint8_t kGeneratedExchangeKey = kUsageDecipher | kUsageGenerate;
constexpr uint8_t kGeneratedSignatureKey = kUsageSign | kUsageGenerate;

/// The functions that return a number return the wrapper's error.
struct FilledCard : WrappedCard
{
    explicit FilledCard(const IasProfile& profile = {}, const std::string& state = "",
                        PinPadMode pinPad = PinPadMode::None);

    /// Like a program that starts anew, after the card has been put back.
    void reopen();

    /// Creates the file and writes it.
    unsigned long store(const char* directory, const char* file, const Bytes& content,
                        unsigned long access = MD_FILE_EVERYONE_READ_USER_WRITE);
    unsigned long write(const char* directory, const char* file, const Bytes& content);
    /// Empty when it can't be read.
    Bytes read(const char* directory, const char* file);
    /// The names in the directory, with blanks between them.
    std::string list(const char* directory);
    /// In hexadecimal, what the card tells about a file or, with null, a directory.
    std::string fcpValue(const char* directory, const char* file, uint32_t value);

    // These leave the new container in `made`.
    unsigned long reserve(uint8_t family, uint64_t bits, uint8_t usage);
    unsigned long import(const RsaTestKey& key);
    unsigned long import(const EcTestKey& key);
    unsigned long generateRsa(unsigned bits, uint8_t usage, MD_KOV_DATA* origin = nullptr);
    unsigned long generateEc(unsigned bits, uint8_t usage, MD_KOV_DATA* origin = nullptr);
    /// The key and its record.
    unsigned long destroy(uint8_t index);

    std::vector<MD_CONTAINER_INFO> containers();
    /// Empty when it can't be read.
    template <typename PublicKey>
    PublicKey publicKey(uint8_t index)
    {
        PublicKey key;
        if (!wrapper().GetContainerValue(index, &key))
            return {};
        CMDWrapper::Alloc(&key);
        return wrapper().GetContainerValue(index, &key) ? key : PublicKey{};
    }
    /// Whether the container signs with this key of 256 bits.
    bool signsWith(uint8_t index, const EcTestKey& key);

    MD_CONTAINER_INFO made;

private:
    template <typename KeyData>
    unsigned long fill(KeyData data, uint8_t family, uint64_t bits, uint8_t usage, MD_KOV_DATA* origin);
};
