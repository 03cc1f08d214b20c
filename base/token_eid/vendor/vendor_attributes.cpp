#include "base/token_eid/vendor/vendor_attributes.h"

#include "base/token_eid/card/card_access.h"
#include "base/token_eid/dialogs/pin_dialogs.h"
#include "base/token_eid/eid_dialect.h"
#include "base/token_eid/store/object_store.h"
#include "base/token_eid/vendor/pin_records.h"
#include "token/card_token.h"
#include "token/require.h"
#include "token/vendor/hw_feature_object.h"

#include <algorithm>

namespace eid {
namespace {

/// Whichever of its two identifiers the applet has answered to.
constexpr uint8_t kReportedAppletId[] = {0xA0, 0x00, 0x00, 0x00, 0x28, 0x80, 0x10, 0x30, 0x01, 0x01};
constexpr CK_ULONG kFeatureRecycling = 0x20000000;

/// One entry of C_GetAttributeValue.
struct request : pin_parts
{
    const CP11Object* object;
    const CK_ATTRIBUTE& attribute;
};

// --- the card

vendor_value ReadAtr(const request& r) { return GetAtrValue(r.card.GetConnection()); }

vendor_value ReadAppletId(const request&) { return MakeVendorValue(kReportedAppletId); }

vendor_value ReadFeatures(const request& r)
{
    return MakeVendorValue(r.token.GetULong(CKA_EID_TOKEN_NO_AUTH_RECYCLING) != 0 ? kFeatureRecycling : 0);
}

vendor_value ReadTrue(const request&) { return MakeVendorValue(CK_BBOOL{CK_TRUE}); }

vendor_value ReadTokenAttribute(const request& r) { return GetStoredValue(r.token, r.attribute.type); }

vendor_value ReadHwFeature(const request& r) { return GetHwFeatureValue(r.object, r.attribute.type); }

// --- PINs

template <EPinList List>
vendor_value ReadPins(const request& r)
{
    return ReadPinRecords(r.card, List);
}

template <EPinList List>
vendor_value ReadExtendedPins(const request& r)
{
    return ReadExtendedPinRecords(r.token, r.card, List);
}

template <unsigned long Operation>
vendor_value ReadPinPadData(const request& r)
{
    CPinPad pinPad(r.card.GetChannel(), r.card.GetConnection());
    Require(pinPad.IsPinPad(nullptr), CKR_ATTRIBUTE_TYPE_INVALID);
    unsigned long size = 0;
    const uint8_t* structure = pinPad.GetDataExternalCall(Operation, &r.dialogs, &size);
    return MakeVendorValue(MakePinPadInfo(structure, size, r.token.GetULong(CKA_EID_TOKEN_SESSION_PIN_EXT_CALL) != 0));
}

/// The session PIN after an application's own use of the PIN pad. The card gives it once, so it can't be asked for its
/// length.
vendor_value ReadPendingAnswer(const request& r)
{
    Require(r.card.IsOpen(), CKR_DEVICE_ERROR);
    Require(r.attribute.pValue != nullptr, CKR_OK);
    Require(r.attribute.ulValueLen >= kStatusWordLength, CKR_BUFFER_TOO_SMALL);
    std::optional<pending_answer> answer = r.card.FetchPendingAnswer();
    if (!answer)
        return {};
    Require(answer->isGiven, CKR_DEVICE_ERROR);
    return std::move(answer->data);
}

// --- keys and containers

/// Here a container takes one slot, also when both its keys have the size.
vendor_value ReadKeySlots(const request& r)
{
    const CCardLock lock = r.card.Lock();
    r.card.ReadInfo(BK_MD_INFO_TYPE_CONTAINERS);
    const std::vector<container_map_record> containers = r.card.ReadValidContainers();
    vendor_value value;
    for (const BKMD_KEY_SIZE_INFO& size : r.card.GetInfo().keySizes) {
        const CK_ULONG used = std::count_if(containers.begin(), containers.end(), [&](const auto& record) {
            return record.signatureKeyBits == size.bits || record.exchangeKeyBits == size.bits;
        });
        AppendRecord(value, CUSTOM_KEY_INFO{size.bits, size.count, GetRest(size.count, used)});
    }
    return value;
}

vendor_value ReadContainers(const request& r)
{
    vendor_value value;
    for (const auto& container : r.store.GetContainers().GetList())
        if (HasMembers(*container))
            AppendRecord(value, MakeContainerInfo(*container));
    return value;
}

const CP11Container& RequireContainer(const request& r)
{
    Require(r.object != nullptr, CKR_OBJECT_HANDLE_INVALID);
    return r.store.FindContainer(r.object->GetHandle());
}

vendor_value ReadContainerName(const request& r) { return GetContainerNameValue(RequireContainer(r)); }

/// The user's PIN guards every key.
vendor_value ReadSignatureRole(const request& r)
{
    RequireContainer(r);
    return MakeVendorValue(CK_USER_TYPE{CKU_USER});
}

constexpr struct
{
    CK_ATTRIBUTE_TYPE type;
    vendor_value (*read)(const request& r);
} kRows[] = {
    {CKA_CUSTOM_TOKEN_ATR, ReadAtr},
    {CKA_CUSTOM_TOKEN_AID, ReadAppletId},
    {CKA_CUSTOM_TOKEN_PIN_INFO, ReadPins<EPinList::Pins>},
    {CKA_CUSTOM_TOKEN_PUK_INFO, ReadPins<EPinList::Puks>},
    {CKA_CUSTOM_TOKEN_CONTAINERS_KEY_INFO, ReadKeySlots},
    {CKA_CUSTOM_TOKEN_CONTAINER_NAME, ReadContainerName},
    {CKA_CUSTOM_TOKEN_ADMIN_KEY_INFO, ReadPins<EPinList::AdminKeys>},
    {CKA_CUSTOM_TOKEN_CONTAINERS, ReadContainers},
    {CKA_CUSTOM_TOKEN_DLG_FORCE_PUK_CHANGE, ReadTrue},
    {CKA_CUSTOM_TOKEN_DLG_FORCE_PIN_UNBLOCK, ReadTrue},
    {CKA_EID_EMULATE_AUTH_SESSION_USER, ReadTokenAttribute},
    {CKA_CUSTOM_KEY_SIGNATURE_ROLE, ReadSignatureRole},
    {CKA_CUSTOM_TOKEN_PIN_INFO_EX, ReadExtendedPins<EPinList::Pins>},
    {CKA_CUSTOM_TOKEN_PUK_INFO_EX, ReadExtendedPins<EPinList::Puks>},
    {CKA_CUSTOM_TOKEN_PINPAD_PIN_DATA, ReadPinPadData<PINPAD_OP_VERIFY>},
    {CKA_CUSTOM_TOKEN_PINPAD_PUK_DATA, ReadPinPadData<PINPAD_OP_VERIFY | PINPAD_OP_FLAG_PUK>},
    {CKA_CUSTOM_TOKEN_GET_RESPONSE, ReadPendingAnswer},
    {CKA_CUSTOM_TOKEN_FEATURES, ReadFeatures},
    {CKA_CP11_DEFRAG_USERCERT, ReadHwFeature},
    {CKA_CP11_KEYMEMINFO_RSA1024, ReadHwFeature},
    {CKA_CP11_KEYMEMINFO_RSA1536, ReadHwFeature},
    {CKA_CP11_KEYMEMINFO_RSA2048, ReadHwFeature},
    {CKA_CP11_MEMINFO_USERCERT, ReadHwFeature},
};

} // namespace

void getVendorAttribute(const pin_parts& parts, const CP11Session& session, const CP11Object* object,
                        CK_ATTRIBUTE& attribute)
{
    CMethodFrame(kEidDialect, __func__, &session, object, &attribute).FailsWith(kEidDashFailure).Run([&] {
        const auto row = std::find_if(std::begin(kRows), std::end(kRows),
                                      [&](const auto& candidate) { return candidate.type == attribute.type; });
        Require(row != std::end(kRows), CKR_ATTRIBUTE_TYPE_INVALID);
        DeliverVendorValue(row->read({parts, object, attribute}), attribute);
    });
}

} // namespace eid
