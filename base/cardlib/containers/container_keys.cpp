#include "base/cardlib/containers/container_keys.h"

#include "base/cardlib/applet/device_object.h"
#include "base/cardlib/files/card_files.h"
#include "base/cardlib/transport/applet_command.h"
#include "base/cardlib/transport/size_code.h"

#include <algorithm>

using namespace cardlib;

namespace {

constexpr uint8_t kInsCreateKey = 0x70;
constexpr uint8_t kInsCreateKeyNewer = 0x71;
constexpr uint8_t kInsDeleteContainer = 0x72;
constexpr uint8_t kInsReadKey = 0x74;

// One byte of the applet's features counts the revisions of the create command.
constexpr size_t kCreateRevisionByte = 5;
constexpr uint8_t kLastOlderRevision = 4;

/// By BKMD_KEY_PART.
constexpr size_t kPartLengths[] = {kAnyLength, kAnyLength, WithStatusWord(6), WithStatusWord(2)};

BKMD_RESULT BKMD_BuildCreateKeyCommand(BKMD_CARD_DATA& card, const BKMD_KEY_PARAMS& params)
{
    const bool newer = card.info.appletFeatures[kCreateRevisionByte] > kLastOlderRevision;
    uint8_t properties[] = {params.keyFlags, 0, 0, params.forImport, params.access1, params.access2};
    BKMD_PutBigEndian(properties + 1, params.keyBits, 2);

    const uint8_t* end = std::end(params.publicExponent);
    const uint8_t* exponent = params.hasPublicExponent
                                  ? std::find_if(params.publicExponent, end, [](uint8_t byte) { return byte != 0; })
                                  : end;
    return BuildCommand(card.transport,
                        {newer ? kInsCreateKeyNewer : kInsCreateKey, params.containerIndex, params.keyNumber},
                        {{properties, sizeof properties}, {exponent, static_cast<size_t>(end - exponent)}});
}

BKMD_RESULT TakeKeyPart(const BKMD_CARD_DATA& card, BKMD_KEY_INFO& key, uint32_t part)
{
    const uint8_t* data = card.transport.response;
    if (part == BK_MD_KEY_PART_MODULUS || part == BK_MD_KEY_PART_EXPONENT) {
        CCardBuffer& number = part == BK_MD_KEY_PART_MODULUS ? key.modulus : key.publicExponent;
        number.Clear();
        return number.Append(card, data, card.transport.GetDataLength());
    }
    key.access1 = data[0];
    key.access2 = data[1];
    if (part == BK_MD_KEY_PART_PROPERTIES) {
        key.keyBits = BKMD_GetBigEndian(data + 2, 2);
        key.state = data[4];
        key.keyFlags = data[5];
    }
    return 0;
}

} // namespace

BKMD_KEY_INFO cardlib::NameKey(uint8_t containerIndex, uint8_t keyNumber)
{
    BKMD_KEY_INFO key;
    key.containerIndex = containerIndex;
    key.keyNumber = keyNumber;
    return key;
}

void BKMD_FreeKeyInfo(const BKMD_CARD_DATA&, BKMD_KEY_INFO& key)
{
    key.modulus.Clear();
    key.publicExponent.Clear();
}

BKMD_RESULT BKMD_CreateContainer(BKMD_CARD_DATA& card, const BKMD_KEY_PARAMS& params)
{
    if (BKMD_RESULT result = BKMD_VerifyCardData(card))
        return result;
    if (BKMD_RESULT result = BKMD_BuildCreateKeyCommand(card, params))
        return result;
    if (BKMD_RESULT result = BKMD_Transport_Exchange(card.transport))
        return result;
    return BKMD_CheckKeyStatus(card, kNoData);
}

BKMD_RESULT BKMD_DeleteContainer(BKMD_CARD_DATA& card, uint8_t containerIndex)
{
    BKMD_RESULT result = SendHeader(card, {kInsDeleteContainer, containerIndex, 0x00});
    if (result == 0)
        result = BKMD_CheckKeyStatus(card, kNoData);

    BKMD_FILE_NAME name;
    BKMD_FillContainerFileName(card, name, containerIndex);
    const BKMD_RESULT ofFile = IgnoreAbsence(BKMD_DeleteFile(card, BK_MD_DIR_VENDOR, name));
    return result != 0 ? result : ofFile;
}

BKMD_RESULT BKMD_ReadKeyInfo(BKMD_CARD_DATA& card, BKMD_KEY_INFO& key, uint32_t part)
{
    if (part >= std::size(kPartLengths))
        return SCARD_E_INVALID_VALUE;
    const command_header header(kInsReadKey, key.containerIndex, part * 16 + key.keyNumber);
    if (BKMD_RESULT result =
            part == BK_MD_KEY_PART_MODULUS ? Send(card, header, {}, kWithLe) : SendHeader(card, header, kWithLe))
        return result;
    if (BKMD_RESULT result = BKMD_CheckKeyStatus(card, kPartLengths[part]))
        return result;
    return TakeKeyPart(card, key, part);
}
