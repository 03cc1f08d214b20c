/// What the eiD card tells about itself.
#include "common/bytes/hex_text.h"
#include "tests/card/eid/eid_card.h"
#include "tests/card/eid/eid_status.h"
#include "tests/card/test_keys.h"

#include <algorithm>

using namespace eid_status;

namespace {

/// P1 and P2 of the information command.
enum Information : uint16_t
{
    kContainers = 0x0100,
    kDeviceContainer = 0x0101,
    kFreeMemory = 0x0200,
    kDeviceObject = 0x0300,
    kCardNumber = 0x0400,
    kStaticInformation = 0x0500,
    kAuthenticatedRoles = 0x0600,
    kConfiguration = 0x0700,
    kPinCounters = 0x0800,
    kIdentifier = 0x0900,
    kMemory = 0x0A00,
    kExtendedData = 0x0B00,
    kFeatures = 0x0C00,
    kSessionPins = 0x0D00,
    kPinLengths = 0x0E00,
};

Bytes staticHeader(const EidProfile& profile)
{
    constexpr uint8_t kMajorVersion = 1;
    constexpr uint8_t kMinorVersion = 2;
    const uint8_t capabilities = profile.deviceCertificate ? 0x08 : 0x00;
    return {0x00, 0x01,         kMajorVersion,         kMinorVersion,
            0x00, capabilities, EidPins::kBlockLength, EidPins::kSessionPinLength,
            0x00, 0x00};
}

Bytes features(const EidProfile& profile)
{
    constexpr uint8_t kHasSessionPins = 0x02;
    constexpr uint8_t kIsRecyclable = 0x08;
    constexpr uint8_t kTellsPinLengths = 0x20;
    const uint8_t bits =
        kTellsPinLengths | (profile.sessionPins ? kHasSessionPins : 0) | (profile.recyclable ? kIsRecyclable : 0);
    const uint8_t keyCommands = profile.oldCreateCommand ? 4 : 5;
    return {0x00, bits, 0x00, 0x00, 0x00, keyCommands};
}

// The records of the device object.
constexpr uint8_t kSignedTags = 0x01;
constexpr uint8_t kIdentifiers = 0x02;
constexpr uint8_t kSerialNumber = 0x03; // signed, but not in the object
constexpr uint8_t kSignature = 0x04;
constexpr uint8_t kCertificate = 0x07;

Bytes record(uint8_t tag, const Bytes& value) { return Bytes{tag} + twoBytes(value.size()) + value; }

} // namespace

CardAnswer EidCard::getInformation(const CardCommand& command)
{
    constexpr uint8_t kNobody = 0x01;
    constexpr uint8_t kUnitExponent = 10; // memory is counted in units of 2^10 bytes
    switch (command.p1p2()) {
    case kContainers:
        return EidKeys::capacity();
    case kDeviceContainer:
        demand(m_profile.deviceCertificate, kWrongParameters);
        return EidKeys::capacity() + Bytes{EidKeys::kDeviceContainer};
    case kFreeMemory:
        return m_files.freeMemory() + Bytes(1);
    case kDeviceObject:
        return readDeviceObject(command);
    case kCardNumber:
        return Bytes(8) + m_profile.serial;
    case kStaticInformation:
        return staticHeader(m_profile) + m_pins.descriptors();
    case kAuthenticatedRoles:
        return Bytes{0x00, m_pins.roles() != 0 ? m_pins.roles() : kNobody, 0x00, 0x00};
    case kConfiguration:
        return Bytes(2);
    case kPinCounters:
        return Bytes(2) + m_pins.counters();
    case kIdentifier:
        return m_profile.serial;
    case kMemory:
        return Bytes{0x00, 0x00, kUnitExponent, m_profile.memory, 0x01};
    case kExtendedData:
        throw CardRefusal(kNotAvailable);
    case kFeatures:
        return features(m_profile);
    case kSessionPins:
        return m_pins.sessionPinStates();
    case kPinLengths:
        return m_pins.lengthLimits();
    default:
        throw CardRefusal(kWrongParameters);
    }
}

/// How many bytes remain behind the part that begins at the command's offset, then that part.
CardAnswer EidCard::readDeviceObject(const CardCommand& command)
{
    constexpr size_t kLongestPart = 100;
    demand(command.data.size() == 4, kWrongLength);
    const Bytes& object = deviceObject();
    const size_t offset = twoBytesAt(command.data, 0);
    demand(offset <= object.size(), kBadData);
    const size_t size = std::min(kLongestPart, object.size() - offset);
    return twoBytes(object.size() - offset - size) + slice(object, offset, size);
}

const Bytes& EidCard::deviceObject()
{
    if (!m_deviceObject.empty())
        return m_deviceObject;
    const Bytes identifiers = bytesOf("SIMULATED EIDCRD") + m_profile.serial;
    CardRsa issuer;
    issuer.loadPrimes(FromHexText(test_keys::kEidIssuerPrime1), FromHexText(test_keys::kEidIssuerPrime2));
    const Bytes signature = issuer.signPkcs1(MBEDTLS_MD_SHA256, sha256(identifiers + m_profile.serial), m_random);

    m_deviceObject = record(kSignedTags, {kIdentifiers, kSerialNumber}) + record(kIdentifiers, identifiers) +
                     record(kSignature, signature);
    if (m_profile.deviceCertificate)
        m_deviceObject += record(kCertificate, FromHexText(test_keys::kEidDeviceCertificate));
    return m_deviceObject;
}
