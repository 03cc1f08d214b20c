// The vendor attributes that tell of PINs, and those for applications that drive the reader's PIN pad themselves.

#include "pkcs11/api/log_frame.h"
#include "token/require.h"
#include "token_ias/card/card_access.h"
#include "token_ias/dialogs/pin_dialogs.h"
#include "token_ias/variant/vendor_rows.h"

namespace {

struct pin_lengths
{
    uint8_t minimum = 0;
    uint8_t maximum = 0;
};

std::optional<pin_lengths> ReadPinLengths(const vendor_request& request)
{
    pin_lengths lengths;
    // Failure gives nothing instead of an error, because the callers treat it differently:
    // ReadPinExists takes it for a missing PIN, while the others fall back to default lengths.
    if (!request.parts.card.MakeWrapper().GetRolePinInfoSize(request.role, &lengths.minimum, &lengths.maximum))
        return std::nullopt;
    return lengths;
}

// `changed` may be null when the caller has no use for it, as in ReadPinInfo.
CUSTOM_PIN_INFO ReadTries(const vendor_request& request, uint8_t* changed)
{
    CMDWrapper wrapper = request.parts.card.MakeWrapper();
    uint8_t maxTries = 0;
    uint8_t triesLeft = 0;
    if (!wrapper.GetRolePinInfo(request.role, &maxTries, &triesLeft, nullptr, nullptr, changed)) {
        // Bad data is taken to mean that the card has no such PIN, so the attribute is refused as
        // unknown; other errors count as failures of the device. The error must be read from the
        // wrapper that made the call, before it is used again.
        const bool hasNoSuchPin = wrapper.GetLastError() == kNteBadData;
        throw CP11Exception(hasNoSuchPin ? CKR_ATTRIBUTE_TYPE_INVALID : CKR_DEVICE_ERROR);
    }
    return {maxTries, triesLeft, maxTries, GetUserTypeOfRole(request.role)};
}

unsigned long GetPinPadOperation(unsigned long role)
{
    // A role other than these two, such as ROLE_USER, gives the plain verification.
    return PINPAD_OP_VERIFY | (role == ROLE_ADMIN ? PINPAD_OP_FLAG_PUK : 0) |
           (role == ROLE_3 ? PINPAD_OP_FLAG_SIGNATURE_PIN : 0);
}

/// The dialogs hold the context from which the card command is made.
CUSTOM_PINPAD_INFO AskPinPad(CPinPad& pinPad, const vendor_request& request, bool givesSessionPin)
{
    // With a reader that has no PIN pad, the attribute counts as unknown.
    Require(pinPad.IsPinPad(nullptr), CKR_ATTRIBUTE_TYPE_INVALID);
    unsigned long size = 0;
    const uint8_t* structure =
        pinPad.GetDataExternalCall(GetPinPadOperation(request.role), &request.parts.dialogs, &size);
    return MakePinPadInfo(structure, size, givesSessionPin);
}

} // namespace

vendor_value ReadPinInfo(const vendor_request& request) { return MakeVendorValue(ReadTries(request, nullptr)); }

vendor_value ReadPinInfoEx(const vendor_request& request)
{
    // Held over all the queries below, so that tries, lengths and state belong together.
    const CChannelLocker lock = request.parts.card.Lock();
    CUSTOM_PIN_INFO_EX info{};
    uint8_t changed = 0;
    info.pin = ReadTries(request, &changed);
    info.isChanged = changed;

    const std::optional<pin_lengths> lengths = ReadPinLengths(request);
    // Unknown lengths don't fail the record: the minimum becomes 0, and the maximum is marked as
    // unavailable.
    info.minLength = lengths ? lengths->minimum : 0;
    info.maxLength = lengths ? lengths->maximum : CK_UNAVAILABLE_INFORMATION;

    CMDWrapper wrapper = request.parts.card.MakeWrapper();
    bool isInitialized = true;
    // A failed query counts as initialised; only a card that clearly says no gives 0.
    info.isInitialized = !wrapper.IsRolePinInitialized(request.role, &isInitialized) || isInitialized;
    int unblockingRole = 0;
    if (wrapper.GetRolePinUnblock(request.role, &unblockingRole))
        info.unblockingUserType = GetUserTypeOfRole(unblockingRole & ~kPinReferenceBase);
    return MakeVendorValue(info);
}

vendor_value ReadPinExists(const vendor_request& request)
{
    // The PIN is taken to exist when the card can tell its lengths.
    return MakeVendorValue(CK_BBOOL{ReadPinLengths(request).has_value()});
}

vendor_value ReadPinVerified(const vendor_request& request)
{
    return MakeVendorValue(CK_BBOOL{request.parts.card.MakeWrapper().AuthenticatedStatus(request.role)});
}

vendor_value ReadPinPadInfo(const vendor_request& request)
{
    const CCardAccess& card = request.parts.card;
    CPinDialogs& dialogs = request.parts.dialogs;
    const CChannelLocker lock = card.Lock();
    CPinPad pinPad(card.GetChannel(), card.GetConnection());
    const pin_lengths lengths = ReadPinLengths(request).value_or(pin_lengths{});

    // Only the user's PIN comes back as a value to be fetched later with
    // CKA_CUSTOM_TOKEN_PINPAD_RESULT. That context must outlive this call, and DeliverSessionPin
    // releases it; for other roles it is released below.
    const bool givesSessionPin = request.role == ROLE_USER;
    dialogs.CreatePinPadContext(request.role, givesSessionPin ? MD_PIN_FLAG_RETURN_VALUE | MD_PIN_FLAG_PINPAD : 0);
    // After a failure the context goes whatever the role, since no result will be fetched.
    CUSTOM_PINPAD_INFO info = RunReported([&] { return AskPinPad(pinPad, request, givesSessionPin); },
                                          [&](CK_RV) { dialogs.ReleasePinPadContext(); });
    if (!givesSessionPin)
        dialogs.ReleasePinPadContext();

    // The card's lengths replace those from MakePinPadInfo only when both are known.
    if (lengths.minimum != 0 && lengths.maximum != 0) {
        info.minLength = lengths.minimum;
        info.maxLength = lengths.maximum;
    }
    return MakeVendorValue(info);
}

vendor_value ReadPinPadResult(const vendor_request& request) { return request.parts.dialogs.GetPinPadResult(); }

void DeliverSessionPin(const vendor_request& request, const vendor_value& value)
{
    const bool isCopied = DeliverVendorValue(value, request.attribute);
    // Logs the length alone. DeliverAndDump would write the PIN itself to the log.
    if (isCopied)
        LogPrint(LOG_DATA, "<secret value> (0x%.8lx)\n", value.size());
    // When a value is there but was not copied, as when only its length is asked, the context
    // stays, so that the next call can still fetch the PIN.
    if (isCopied || value.empty())
        request.parts.dialogs.ReleasePinPadContext();
}
