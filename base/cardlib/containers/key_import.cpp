#include "base/cardlib/containers/key_import.h"

#include "base/cardlib/containers/card_rsa.h"
#include "base/cardlib/transport/applet_command.h"
#include "base/cardlib/transport/size_code.h"

using namespace cardlib;

namespace {

constexpr uint8_t kInsImport = 0x76;

// P1 names the component. From 1 to 5 they are the half-length numbers, in the order of the blob: both primes, both
// exponents and the coefficient. The private exponent at the blob's end is not sent.
constexpr uint8_t kModulus = 0x00;
constexpr uint8_t kHalfLengthNumbers = 5;
constexpr uint8_t kPublicExponent = 0x06;
constexpr uint8_t kModulusInTwoParts = 0x07;

constexpr size_t kLongestBlob = 2324; // 4096 bits

struct blob_layout
{
    explicit blob_layout(const key_blob_header& header) : modulusLength(header.bits / 8), halfLength(header.bits / 16)
    {}

    uint64_t GetLength() const { return sizeof(key_blob_header) + 2 * modulusLength + kHalfLengthNumbers * halfLength; }
    bool SplitsModulus() const { return modulusLength > kLongestSecuredData; }

    const uint64_t modulusLength;
    const uint64_t halfLength;
};

BKMD_RESULT SendComponent(BKMD_CARD_DATA& card, uint8_t component, command_data data)
{
    if (BKMD_RESULT result = Send(card, {kInsImport, component, 0x00}, data, kSecured))
        return result;
    return BKMD_CheckKeyStatus(card, kNoData);
}

/// The card wants it big-endian.
BKMD_RESULT SendNumber(BKMD_CARD_DATA& card, uint8_t component, const void* littleEndian, size_t length)
{
    uint8_t number[2 * kNumberPartLength];
    CScopedWipe wipe(number);
    if (length > sizeof number)
        return SCARD_E_UNEXPECTED;
    memcpy(number, littleEndian, length);
    BKMD_ReverseBytes(number, length);
    if (component != kModulusInTwoParts)
        return SendComponent(card, component, {{number, length}});

    if (BKMD_RESULT result =
            SendComponent(card, component, {{kFirstPartHead, sizeof kFirstPartHead}, {number, kNumberPartLength}}))
        return result;
    return SendComponent(
        card, component,
        {{kSecondPartHead, sizeof kSecondPartHead}, {number + kNumberPartLength, length - kNumberPartLength}});
}

BKMD_RESULT SendKey(BKMD_CARD_DATA& card, const key_blob_header& header, const uint8_t* numbers)
{
    const CTransportWipe wipe(card.transport);
    const blob_layout layout(header);
    if (BKMD_RESULT result =
            SendNumber(card, layout.SplitsModulus() ? kModulusInTwoParts : kModulus, numbers, layout.modulusLength))
        return result;
    numbers += layout.modulusLength;
    for (uint8_t component = 1; component <= kHalfLengthNumbers; ++component, numbers += layout.halfLength)
        if (BKMD_RESULT result = SendNumber(card, component, numbers, layout.halfLength))
            return result;
    return SendNumber(card, kPublicExponent, &header.publicExponent, sizeof header.publicExponent);
}

} // namespace

BKMD_RESULT BKMD_ContainerImportKey(BKMD_CARD_DATA& card, const uint8_t* blob, size_t length, uint8_t, uint8_t,
                                    uint32_t* commandCount)
{
    key_blob_header header;
    if (blob == nullptr || length < sizeof header || length > kLongestBlob)
        return SCARD_E_INVALID_VALUE;
    memcpy(&header, blob, sizeof header);
    const blob_layout layout(header);
    if (memcmp(header.magic, "RSA2", sizeof header.magic) != 0 || length != layout.GetLength())
        return SCARD_E_INVALID_VALUE;

    if (commandCount == nullptr)
        return SendKey(card, header, blob + sizeof header);
    *commandCount = (layout.SplitsModulus() ? 2 : 1) + kHalfLengthNumbers + 1;
    return 0;
}
