/// What the card reports about itself. BKMD_GetInfo fills these records, one information type at a time.
#pragma once

#include <cstddef>
#include <cstdint>

enum BKMD_INFO_TYPE : uint32_t
{
    BK_MD_INFO_TYPE_CONTAINERS = 1,
    BK_MD_INFO_TYPE_FREE_INFO = 2,
    BK_MD_INFO_TYPE_DEVICE_DATA = 3,
    BK_MD_INFO_TYPE_CLN = 4,
    BK_MD_INFO_TYPE_STATIC_INFO = 5,
    BK_MD_INFO_TYPE_VARIABLE_INFO = 6,
    BK_MD_INFO_TYPE_CONFIG_WORD = 7,
    BK_MD_INFO_TYPE_VARIABLE_PIN_INFO = 8,
    BK_MD_INFO_TYPE_CARD_IDENTIFIER = 9,
    BK_MD_INFO_TYPE_FILES = 10,
    BK_MD_INFO_TYPE_EXTENDED_DATA = 11,
    BK_MD_INFO_TYPE_APPLET_FEATURES = 12,
    BK_MD_INFO_TYPE_SESSION_PIN_INFO = 13,
    BK_MD_INFO_TYPE_PIN_LENGTH_LIMITS = 14,
    BK_MD_INFO_TYPE_DEVICE_CERTIFICATE_INDEX = 257,
};

enum BKMD_PIN_TYPE : uint32_t
{
    BK_MD_PIN_TYPE_NONE = 0,
    BK_MD_PIN_TYPE_ROLE = 1, // a role without a PIN of its own
    BK_MD_PIN_TYPE_PLAIN_PIN = 2,
    BK_MD_PIN_TYPE_DESKEY_PIN = 3,
    BK_MD_PIN_TYPE_OWNER_PIN = 4, // travels padded with FF
};

enum BKMD_PIN_CLASS : uint8_t
{
    BK_MD_PIN_CLASS_NONE = 0,
    BK_MD_PIN_CLASS_PIN = 1,
    BK_MD_PIN_CLASS_DESKEY = 2,
};

// Bits of BKMD_CARD_INFO::capabilities.
constexpr uint8_t BK_MD_CAPABILITY_EXTERNAL_PIN_CARD = 0x04;
constexpr uint8_t BK_MD_CAPABILITY_DEVICE_CERTIFICATE = 0x08;

// For BKMD_CARD_INFO::HasFeature.
constexpr uint8_t BK_MD_FEATURE_SESSION_PIN = 0x02;
constexpr uint8_t BK_MD_FEATURE_SESSION_PIN_EXT_CALL = 0x04;
constexpr uint8_t BK_MD_FEATURE_FREE_NON_AUTHENTICATED = 0x08;
constexpr uint8_t BK_MD_FEATURE_PIN_LENGTH_LIMITS = 0x20;

/// Where the index of a PIN or of a container is expected.
constexpr uint8_t BK_MD_INDEX_NONE = 255;

constexpr size_t kMostPinEntries = 8;
constexpr size_t kLongestOwnerPin = 15;
constexpr size_t kPinPolicyLength = 3;
constexpr size_t kClnLength = 16;
constexpr size_t kCardIdentifierLength = 8;

struct BKMD_PIN_INFO
{
    // BK_MD_INFO_TYPE_STATIC_INFO
    uint8_t descriptor[4];
    BKMD_PIN_TYPE kind;
    BKMD_PIN_CLASS pinClass;
    uint32_t roleMask;
    uint8_t administeringPins; // bit i stands for PIN entry i; the variable PIN information renews it
    uint8_t tryLimit;          // not 0 when the PIN has been set; change and unblock commands hand it back
    bool sessionPinCapable;
    bool notInitialised;
    bool isAlias; // an earlier entry has the same role mask, so this one also answers to aliasRoleBit
    uint32_t aliasRoleBit;

    // BK_MD_INFO_TYPE_VARIABLE_PIN_INFO
    uint8_t variableByte0;
    uint64_t triesLeft;
    uint64_t triesMaximum;
    uint8_t policy[kPinPolicyLength];

    // BK_MD_INFO_TYPE_SESSION_PIN_INFO
    bool sessionPinInfoValid;
    uint8_t sessionPinInfo[2];

    // BK_MD_INFO_TYPE_PIN_LENGTH_LIMITS
    bool lengthLimitsValid; // for owner PINs only
    uint64_t minimumLength;
    uint64_t maximumLength;
};

/// The card has room for `count` keys of this size.
struct BKMD_KEY_SIZE_INFO
{
    uint64_t bits;
    uint64_t count;
};

/// Memory of unitsPerBlock * 2^unitShift * blockCount bytes.
struct BKMD_MEMORY_INFO
{
    uint64_t unitShift;
    uint64_t unitsPerBlock;
    uint64_t blockCount;
};

/// The card context owns the entries. They last until their information type is read again.
template <typename Entry>
struct BKMD_INFO_LIST
{
    Entry* entries;
    size_t count;

    const Entry* begin() const { return entries; }
    const Entry* end() const { return entries + count; }
};

struct BKMD_APPLET_VERSION
{
    uint8_t majorNumber;
    uint8_t minorNumber;
};

struct BKMD_CARD_INFO
{
    // BK_MD_INFO_TYPE_CLN: the card's number
    bool clnValid;
    uint8_t cln[kClnLength];

    // BK_MD_INFO_TYPE_STATIC_INFO
    bool staticValid;
    uint64_t staticHeader;
    BKMD_APPLET_VERSION appletVersion;
    uint8_t staticByte4;
    uint8_t capabilities;
    uint64_t maximumOwnerPinLength;
    uint64_t sessionPinLength;
    uint8_t staticByte8;
    uint8_t extraRoleBits;
    BKMD_PIN_INFO pins[kMostPinEntries];
    size_t pinCount;       // the entries of the PINs, then those of the extra roles
    size_t roleEntryCount; // how many of them are extra roles

    // BK_MD_INFO_TYPE_VARIABLE_INFO
    uint8_t variableByte0;
    uint8_t authenticatedRoles;
    uint8_t variableByte2;
    uint8_t variableByte3;

    // BK_MD_INFO_TYPE_VARIABLE_PIN_INFO
    bool variablePinValid;
    bool pinStateChanged; // since this type was read
    uint8_t pinHeader[2];

    // BK_MD_INFO_TYPE_FREE_INFO
    uint64_t freeSpace;

    // BK_MD_INFO_TYPE_CONTAINERS
    bool containersValid;
    uint8_t containerByte;   // the free information writes it too
    uint64_t containerCount; // that the card can hold
    BKMD_INFO_LIST<BKMD_KEY_SIZE_INFO> keySizes;

    // BK_MD_INFO_TYPE_FILES
    bool filesValid;
    uint8_t filesHeader[2];
    uint64_t totalMemory;
    BKMD_INFO_LIST<BKMD_MEMORY_INFO> memory;

    // BK_MD_INFO_TYPE_CONFIG_WORD
    uint8_t configWord[2];

    // BK_MD_INFO_TYPE_CARD_IDENTIFIER
    bool cardIdentifierValid;
    uint8_t cardIdentifier[kCardIdentifierLength];

    // BK_MD_INFO_TYPE_EXTENDED_DATA
    bool extendedDataValid;
    uint8_t extendedData[24];
    uint8_t extendedDataLength;

    // BK_MD_INFO_TYPE_APPLET_FEATURES
    bool appletFeaturesValid;
    uint8_t appletFeatures[6];

    // BKMD_HasDeviceCertificate
    uint8_t deviceCertificateIndex;
    bool deviceContainerLoaded;
    uint16_t deviceContainerName[40];
    uint64_t deviceSignatureKeySize;
    uint64_t deviceExchangeKeySize;

    /// False too as long as the applet's features have not been read.
    bool HasFeature(uint8_t feature) const { return appletFeaturesValid && (appletFeatures[1] & feature) != 0; }
};
