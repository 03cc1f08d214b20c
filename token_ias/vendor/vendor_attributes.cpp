/*
 * Answers and applies vendor attributes by means of tables. For a read, the row of the requested
 * type is looked up, its role is packed into a request with the token's parts, the object and the
 * attribute, the row's reader builds the complete value, and the row's delivery function hands it
 * to the application. For a setting, the row gives the length that the value must have and the
 * function that applies it. Because the role comes from the row, one reader can serve several
 * PINs.
 */
#include "token_ias/vendor/vendor_attributes.h"

#include "pkcs11/objects/key_object.h"
#include "token/card_token.h"
#include "token/require.h"
#include "token/vendor/hw_feature_object.h"
#include "token_ias/card/card_access.h"
#include "token_ias/ias_dialect.h"
#include "token_ias/variant/vendor_rows.h"

namespace {

vendor_value ReadTrue(const vendor_request&) { return MakeVendorValue(CK_BBOOL{CK_TRUE}); }

vendor_value ReadTokenAttribute(const vendor_request& request)
{
    // Answers from the token, whichever object the request names.
    return GetStoredValue(request.parts.token, request.attribute.type);
}

vendor_value ReadHwFeature(const vendor_request& request)
{
    return GetHwFeatureValue(request.object, request.attribute.type);
}

// What every edition answers; each adds rows of its own.
constexpr vendor_row kRows[] = {
    VENDOR_ROW(CKA_PRIVATE_KEY_ORIGIN_VERIFY_DATA, ReadKeyOrigin),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_ATR, ReadAtr),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_AID, ReadAppletId),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_PIN_INFO, ReadPinInfo, ROLE_USER),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_PUK_INFO, ReadPinInfo, ROLE_ADMIN),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_CONTAINERS_KEY_INFO, ReadKeyInfos),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_CONTAINER_NAME, ReadContainerName),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_ADMIN_KEY_INFO, ReadPinInfoEx, ROLE_ADMIN),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_CONTAINERS, ReadContainerInfos),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_DLG_FORCE_PUK_CHANGE, ReadTrue),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_DLG_FORCE_PIN_UNBLOCK, ReadTrue),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_DLG_FORCE_QPIN_CHANGE, ReadPinExists, ROLE_3),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_DLG_FORCE_QPIN_UNBLOCK, ReadPinExists, ROLE_3),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_QPUK_INFO, ReadPinInfo, ROLE_4),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_DLG_FORCE_QPUK_CHANGE, ReadPinExists, ROLE_4),
    {CKA_CUSTOM_EMULATE_SESSION_USER, "CKA_CUSTOM_EMULATE_AUTH_SESSION_USER", ReadTokenAttribute},
    VENDOR_ROW(CKA_CUSTOM_KEY_SIGNATURE_ROLE, ReadKeySignatureRole),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_CONTAINERS_KEY_INFO_EX, ReadKeyInfosEx),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_PIN_INFO_EX, ReadPinInfoEx, ROLE_USER),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_PUK_INFO_EX, ReadPinInfoEx, ROLE_ADMIN),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_QPUK_INFO_EX, ReadPinInfoEx, ROLE_4),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_PINPAD_VERIFY_USER, ReadPinPadInfo, ROLE_USER),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_PINPAD_VERIFY_SO, ReadPinPadInfo, ROLE_ADMIN),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_PINPAD_VERIFY_QPIN, ReadPinPadInfo, ROLE_3),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_PINPAD_RESULT, ReadPinPadResult, ROLE_UNDEFINED, DeliverSessionPin),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_APPLET_FLAG, ReadAppletFlag),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_APPLET_VERSION, ReadAppletVersionText),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_KOV, ReadKovEnabled),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_CPLC, ReadCplcRecord, ROLE_UNDEFINED, DeliverInPlace),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_APPLET_INFO, ReadAppletRecord, ROLE_UNDEFINED, DeliverInPlace),
    VENDOR_ROW(CKA_CP11_DEFRAG_USERCERT, ReadHwFeature),
    VENDOR_ROW(CKA_CP11_KEYMEMINFO_RSA1024, ReadHwFeature),
    VENDOR_ROW(CKA_CP11_KEYMEMINFO_RSA1536, ReadHwFeature),
    VENDOR_ROW(CKA_CP11_KEYMEMINFO_RSA2048, ReadHwFeature),
    VENDOR_ROW(CKA_CP11_KEYMEMINFO_RSA3072, ReadHwFeature),
    VENDOR_ROW(CKA_CP11_KEYMEMINFO_RSA4096, ReadHwFeature),
    VENDOR_ROW(CKA_CP11_KEYMEMINFO_ECC224, ReadHwFeature),
    VENDOR_ROW(CKA_CP11_KEYMEMINFO_ECC256, ReadHwFeature),
    VENDOR_ROW(CKA_CP11_KEYMEMINFO_ECC384, ReadHwFeature),
    VENDOR_ROW(CKA_CP11_KEYMEMINFO_ECC512, ReadHwFeature),
    VENDOR_ROW(CKA_CP11_KEYMEMINFO_ECC521, ReadHwFeature),
    VENDOR_ROW(CKA_CP11_MEMINFO_USERCERT, ReadHwFeature),
};

void SetNoGui(const pin_parts& parts, const CK_BYTE* value)
{
    CK_ULONG word = 0;
    // Copied, because the application's bytes need not be aligned for a CK_ULONG.
    // setVendorAttribute has already checked that there are enough of them.
    memcpy(&word, value, sizeof word);
    // The whole word counts: 2 is refused, not taken for true.
    Require(word <= 1, CKR_ATTRIBUTE_VALUE_INVALID);
    parts.card.SetException(CKF_EX_NO_GUI, word == 1);
}

// Only 1 switches it on. Any other byte switches it off, where SetNoGui would refuse the value.
void SetKov(const pin_parts& parts, const CK_BYTE* value) { parts.card.MakeWrapper().SetKovEnabled(*value == 1); }

// The second item is the exact length of the value. The functions rely on it and don't test it
// again.
constexpr setting_row kSettings[] = {
    VENDOR_ROW(CKA_CUSTOM_TOKEN_NO_GUI, sizeof(CK_ULONG), SetNoGui),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_KOV, sizeof(CK_BBOOL), SetKov),
};

/// The shared row, or else the edition's. Logs its name.
template <typename Row>
const Row& ChooseRow(const Row* shared, const Row* ofEdition)
{
    // The shared row wins, so an edition can add types but not replace one.
    const Row* row = shared != nullptr ? shared : ofEdition;
    // Must precede the log line, which already reads the row.
    Require(row != nullptr, CKR_ATTRIBUTE_TYPE_INVALID);
    LogPrint(LOG_INFO, "%s\n", row->name);
    return *row;
}

} // namespace

void DeliverAndDump(const vendor_request& request, const vendor_value& value)
{
    // Dumps only what was delivered. Values that must stay out of the log need another delivery
    // function, as DeliverSessionPin is for the PIN.
    if (DeliverVendorValue(value, request.attribute))
        LogDump(LOG_DATA, value.data(), value.size());
}

// For records that hold addresses within themselves: these were worked out from pValue, so the
// bytes must land exactly there. Their values are not logged.
void DeliverInPlace(const vendor_request& request, const vendor_value& value)
{
    if (HasRoomForVendorValue(request.attribute, value.size()))
        memcpy(request.attribute.pValue, value.data(), value.size());
}

void CVendorAttributes::getVendorAttribute(const CP11Object* object, CK_ATTRIBUTE& attribute) const
{
    // Lookup, reading and delivery all run inside the frame, so a failure in any of them passes
    // through it.
    CMethodFrame(kIasDialect, __func__, object, &attribute).FailsWith(kDashFailure).Run([&] {
        const vendor_row& row = ChooseRow(FindVendorRow(kRows, attribute.type), FindEditionVendorRow(attribute.type));
        // Readers get the attribute too, because records with addresses depend on its pValue.
        const vendor_request request = {m_parts, object, attribute, row.role};
        // The value is complete before delivery begins, so a reader that throws leaves the
        // application's buffer untouched.
        row.deliver(request, row.read(request));
    });
}

bool CVendorAttributes::IsTokenSetting(CK_ATTRIBUTE_TYPE type)
{
    // kSettings has no row for the change of the administrator key, so the type is named here.
    // Unless the edition supplies a row, setVendorAttribute then refuses it with
    // CKR_ATTRIBUTE_TYPE_INVALID.
    return type == CKA_CUSTOM_TOKEN_ADMIN_KEY_CHANGE || FindVendorRow(kSettings, type) != nullptr;
}

void CVendorAttributes::setVendorAttribute(const CP11Session& session, const CK_ATTRIBUTE& attribute) const
{
    // Gives the null a type; a bare nullptr would not tell the frame that it stands for an object.
    const CP11Object* noObject = nullptr;
    CMethodFrame(kIasDialect, __func__, &session, noObject, &attribute).FailsWith(kDashFailure).Run([&] {
        const setting_row& row =
            ChooseRow(FindVendorRow(kSettings, attribute.type), FindEditionSettingRow(attribute.type));
        // The length must match exactly: a CK_BBOOL setting sent as a CK_ULONG is refused. The
        // test has to come before the row's function, which reads through the pointer unchecked.
        Require(attribute.pValue != nullptr && attribute.ulValueLen == row.length, CKR_ATTRIBUTE_VALUE_INVALID);
        row.apply(m_parts, static_cast<const CK_BYTE*>(attribute.pValue));
    });
}
