#include "base/cardlib/applet/applet_info.h"

#include "base/cardlib/applet/applet_info_parsers.h"
#include "base/cardlib/transport/applet_command.h"

#include <tuple>

using namespace cardlib;

namespace {

constexpr uint8_t kInsSelect = 0xA4;
constexpr uint8_t kSelectByName = 0x04;
constexpr uint8_t kInsGetInformation = 0x10;

constexpr uint8_t kApplicationIds[][10] = {
    {0xA0, 0x00, 0x00, 0x00, 0x28, 0x80, 0x10, 0x30, 0x01, 0xFF},
    {0xA0, 0x00, 0x00, 0x00, 0x28, 0x80, 0x10, 0x30, 0x01, 0x01},
};

constexpr BKMD_APPLET_VERSION kFirstNewApplet = {1, 0};
constexpr uint64_t kKeysPerContainer = 2;

BKMD_RESULT SendQuery(BKMD_CARD_DATA& card, uint32_t type, const uint8_t* argument, size_t argumentLength)
{
    // The high byte of a type travels in P2.
    if (type != BK_MD_INFO_TYPE_DEVICE_DATA)
        return Send(card, {kInsGetInformation, type & 0xFF, type >> 8}, {});
    if (argument == nullptr || (argumentLength != 1 && argumentLength != 5))
        return SCARD_E_UNEXPECTED;
    return Send(card, {kInsGetInformation, type, argument[0]}, {{argument + 1, argumentLength - 1}},
                argumentLength > 1 ? kWithLe : kPlain);
}

BKMD_RESULT CompleteStaticInfo(BKMD_CARD_DATA& card, BKMD_CARD_INFO* info)
{
    if (!info->appletFeaturesValid)
        (void)BKMD_GetInfo(card, info, BK_MD_INFO_TYPE_APPLET_FEATURES); // not every applet tells them
    if (!info->HasFeature(BK_MD_FEATURE_PIN_LENGTH_LIMITS))
        return 0;
    return BKMD_GetInfo(card, info, BK_MD_INFO_TYPE_PIN_LENGTH_LIMITS);
}

BKMD_RESULT Query(BKMD_CARD_DATA& card, BKMD_CARD_INFO* info, uint32_t type, const uint8_t* argument,
                  size_t argumentLength, bool* available)
{
    if (info == nullptr || !IsInfoType(type))
        return SCARD_E_INVALID_VALUE;
    if (type == BK_MD_INFO_TYPE_VARIABLE_PIN_INFO && !info->staticValid)
        if (BKMD_RESULT result = BKMD_GetInfo(card, info, BK_MD_INFO_TYPE_STATIC_INFO))
            return result;
    if (BKMD_RESULT result = SendQuery(card, type, argument, argumentLength))
        return result;
    if (BKMD_RESULT result = ParseInfo(card.transport, *info, type, available))
        return result;
    return type == BK_MD_INFO_TYPE_STATIC_INFO ? CompleteStaticInfo(card, info) : 0;
}

} // namespace

BKMD_RESULT BKMD_CheckAppletSelection(BKMD_CARD_DATA& card)
{
    for (const auto& id : kApplicationIds) {
        if (BKMD_RESULT result = Send(card, {kInsSelect, kSelectByName, 0x00, 0x00}, {{id, sizeof id}}))
            return result;
        if (BKMD_Transport_CheckStatus(card.transport, kAnyLength) == 0)
            return 0;
    }
    return SCARD_E_CARD_UNSUPPORTED;
}

BKMD_RESULT BKMD_GetInfo(BKMD_CARD_DATA& card, BKMD_CARD_INFO* info, uint32_t type)
{
    return Query(card, info, type, nullptr, 0, nullptr);
}

BKMD_RESULT BKMD_GetInfoAvailable(BKMD_CARD_DATA& card, BKMD_CARD_INFO* info, uint32_t type, bool* available)
{
    return Query(card, info, type, nullptr, 0, available);
}

BKMD_RESULT BKMD_GetInfoWithData(BKMD_CARD_DATA& card, BKMD_CARD_INFO* info, uint32_t type, const uint8_t* argument,
                                 size_t argumentLength)
{
    return Query(card, info, type, argument, argumentLength, nullptr);
}

BKMD_RESULT BKMD_IsAppletVersionBelow(BKMD_CARD_DATA& card, BKMD_APPLET_VERSION version, bool& below)
{
    if (BKMD_RESULT result = LoadStaticInfoOnce(card))
        return result;
    const BKMD_APPLET_VERSION& own = card.info.appletVersion;
    below = std::tie(own.majorNumber, own.minorNumber) < std::tie(version.majorNumber, version.minorNumber);
    return 0;
}

BKMD_RESULT BKMD_GetKeyNumberPerContainer(const BKMD_CARD_DATA&, uint64_t* count)
{
    if (count != nullptr)
        *count = kKeysPerContainer;
    return 0;
}

BKMD_RESULT cardlib::LoadInfoOnce(BKMD_CARD_DATA& card, bool BKMD_CARD_INFO::*valid, uint32_t type)
{
    return card.info.*valid ? 0 : BKMD_GetInfo(card, &card.info, type);
}

BKMD_RESULT cardlib::LoadStaticInfoOnce(BKMD_CARD_DATA& card)
{
    return LoadInfoOnce(card, &BKMD_CARD_INFO::staticValid, BK_MD_INFO_TYPE_STATIC_INFO);
}

BKMD_RESULT cardlib::IsOldApplet(BKMD_CARD_DATA& card, bool& old)
{
    return BKMD_IsAppletVersionBelow(card, kFirstNewApplet, old);
}
