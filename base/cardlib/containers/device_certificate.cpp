#include "base/cardlib/containers/device_certificate.h"

#include "base/cardlib/applet/applet_info.h"
#include "base/cardlib/applet/device_object.h"
#include "base/cardlib/containers/container_map.h"
#include "base/cardlib/containers/container_usage.h"

#include <algorithm>

using namespace cardlib;

namespace {

bool HasCapability(const BKMD_CARD_INFO& info)
{
    return (info.capabilities & BK_MD_CAPABILITY_DEVICE_CERTIFICATE) != 0;
}

/// Reads the static information anew.
BKMD_RESULT CheckCapability(BKMD_CARD_DATA& card)
{
    if (BKMD_RESULT result = BKMD_GetInfo(card, &card.info, BK_MD_INFO_TYPE_STATIC_INFO))
        return result;
    return HasCapability(card.info) ? 0 : SCARD_E_FILE_NOT_FOUND;
}

BKMD_RESULT LoadDeviceContainer(BKMD_CARD_DATA& card)
{
    if (BKMD_RESULT result = CheckCapability(card))
        return result;
    const uint8_t index = card.info.deviceCertificateIndex;
    if (index == BK_MD_INDEX_NONE)
        return SCARD_E_UNEXPECTED;
    BKMD_CONTAINERS_INFO containers;
    if (BKMD_RESULT result = BKMD_Usage_GetContainersInfo(BKMD_Usage_MakeTable(card), containers))
        return result;
    if (index >= containers.GetCount())
        return SCARD_E_UNEXPECTED;
    RememberDeviceContainer(card.info, containers[index].record);
    return 0;
}

} // namespace

bool BKMD_HasDeviceCertificate(BKMD_CARD_DATA& card, uint8_t* index)
{
    if (index != nullptr)
        *index = BK_MD_INDEX_NONE;
    if (CheckCapability(card) != 0)
        return false;
    if (card.info.deviceCertificateIndex == BK_MD_INDEX_NONE &&
        BKMD_GetInfo(card, &card.info, BK_MD_INFO_TYPE_DEVICE_CERTIFICATE_INDEX) != 0)
        return true;
    if (index != nullptr)
        *index = card.info.deviceCertificateIndex;
    if (!card.info.deviceContainerLoaded)
        LoadDeviceContainer(card); // after a failure the next call tries again
    return true;
}

BKMD_RESULT BKMD_ReadDeviceCertificate(BKMD_CARD_DATA& card, CCardBuffer& certificate)
{
    certificate.Clear();
    if (card.info.deviceCertificateIndex == BK_MD_INDEX_NONE)
        return SCARD_E_FILE_NOT_FOUND;
    CCardBuffer object;
    if (BKMD_RESULT result = ReadDeviceObject(card, object))
        return result;
    const uint8_t* value = nullptr;
    size_t length = 0;
    if (BKMD_RESULT result = BKMD_TLV_Find(object.GetData(), object.GetLength(), BK_MD_TAG_CERTIFICATE, value, length))
        return result;
    return length > 0 ? certificate.Append(card, value, length) : SCARD_E_FILE_NOT_FOUND;
}

bool BKMD_IsDeviceCertificateFile(const BKMD_CARD_DATA& card, const char* directory, const char* file)
{
    if (card.info.deviceCertificateIndex == BK_MD_INDEX_NONE)
        return false;
    BKMD_FILE_NAME name;
    FillDeviceCertificateName(card, name);
    return CNameField(directory) == BK_MD_DIR_MSCP && CNameField(file).StartsWith(name);
}

BKMD_RESULT BKMD_CheckDeviceContainerRecord(const BKMD_CARD_DATA& card, const uint8_t* image, size_t length)
{
    const BKMD_CARD_INFO& info = card.info;
    if (info.deviceCertificateIndex == BK_MD_INDEX_NONE)
        return 0;
    BKMD_EXPANDED_RECORD expanded;
    if (BKMD_RESULT result = BKMD_CmapFile_ReadRecord(image, length, info.deviceCertificateIndex, &expanded))
        return result;
    const container_map_record& record = expanded.record;
    const bool unchanged =
        expanded.valid && std::equal(record.name, record.name + kContainerNameUnits, info.deviceContainerName) &&
        record.signatureKeyBits == info.deviceSignatureKeySize && record.exchangeKeyBits == info.deviceExchangeKeySize;
    return unchanged ? 0 : SCARD_E_NO_ACCESS;
}

void cardlib::FillDeviceCertificateName(const BKMD_CARD_DATA& card, BKMD_FILE_NAME& name)
{
    BKMD_FillCertFileName(card, name, card.info.deviceCertificateIndex,
                          card.info.deviceSignatureKeySize != 0 ? BK_MD_KEY_SPEC_SIGNATURE : BK_MD_KEY_SPEC_EXCHANGE);
}

BKMD_RESULT cardlib::AskForDeviceCertificate(BKMD_CARD_DATA& card, bool& present)
{
    if (!BKMD_HasDeviceCertificate(card, nullptr))
        if (BKMD_RESULT result = LoadStaticInfoOnce(card))
            return result;
    present = HasCapability(card.info);
    return 0;
}

BKMD_RESULT cardlib::CheckDeletion(BKMD_CARD_DATA& card, const char* directory, const char* file)
{
    const file_path path{directory, file};
    bool present = false;
    if (path.directory == BK_MD_DIR_MSCP)
        if (BKMD_RESULT result = AskForDeviceCertificate(card, present))
            return result;
    const bool isProtected = present && (path.IsContainerMap() || BKMD_IsDeviceCertificateFile(card, directory, file));
    return isProtected ? SCARD_E_NO_ACCESS : 0;
}

void cardlib::RememberDeviceContainer(BKMD_CARD_INFO& info, const container_map_record& record)
{
    static_assert(sizeof info.deviceContainerName == sizeof record.name);
    std::copy_n(record.name, kContainerNameUnits, info.deviceContainerName);
    info.deviceSignatureKeySize = record.signatureKeyBits;
    info.deviceExchangeKeySize = record.exchangeKeyBits;
    info.deviceContainerLoaded = true;
}
