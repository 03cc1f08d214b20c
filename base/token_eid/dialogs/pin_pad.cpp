/// The token's share in an entry on the PIN pad: the structure for the reader, and the session PIN that comes back.
#include "base/cardlib/applet/pin_pad_commands.h"
#include "base/token_eid/card/card_access.h"
#include "base/token_eid/dialogs/pin_dialogs.h"
#include "base/token_eid/dialogs/pin_lengths.h"
#include "base/token_eid/eid_dialect.h"
#include "base/token_eid/login/login_state.h"
#include "token/pins/pin_pad_fields.h"
#include "token/pins/pin_settings.h"

#include <PCSC/reader.h>
#include <algorithm>

namespace eid {

namespace {

constexpr CK_ULONG kDefaultTimeout = 40000; // ms
constexpr CK_ULONG kMillisecondsPerSecond = 1000;

/// bmFormatString for digits behind the head of a change.
constexpr uint8_t kAsciiBehindHead = kAsciiFromFirstByte | kPinPadChangeHeadLength << 3;

constexpr uint8_t kNoTryLimit = 0xFF;
constexpr unsigned kSuccess = 0x9000;

/// What the card's information says about one operation of the PIN pad.
struct pad_entry
{
    unsigned long code;
    bool isPuk;
    const BKMD_PIN_INFO* user; // both may be null
    const BKMD_PIN_INFO* admin;
    uint8_t userIndex; // FF where the card has no such PIN
    uint8_t adminIndex;
    uint8_t blockSize;

    const BKMD_PIN_INFO* GetSubject() const { return isPuk ? admin : user; }
    uint8_t GetSubjectIndex() const { return isPuk ? adminIndex : userIndex; }

    /// Whether a new PIN needs another one to vouch for it.
    bool NeedsCurrent() const
    {
        return admin != nullptr && !admin->notInitialised && (isPuk || user == nullptr || !user->notInitialised);
    }
};

bool IsPukOperation(unsigned long operation) { return (operation & PINPAD_OP_FLAG_PUK) != 0; }

pad_entry DescribeEntry(CCardAccess& card, unsigned long operation)
{
    const uint32_t adminRole = card.FindAdminRole();
    return {operation & kOperationCodeMask,
            IsPukOperation(operation),
            card.getRoleInfo(BK_MD_ROLE_USER, BK_MD_PIN_TYPE_OWNER_PIN, false),
            card.getRoleInfo(adminRole, BK_MD_PIN_TYPE_OWNER_PIN, false),
            static_cast<uint8_t>(card.findOwnerPinIndex(BK_MD_ROLE_USER)),
            static_cast<uint8_t>(card.findOwnerPinIndex(BK_MD_ROLE_ADMIN)),
            static_cast<uint8_t>(card.GetInfo().maximumOwnerPinLength)};
}

pin_lengths GetLengths(const CP11CardToken& token, const pad_entry& entry)
{
    const bool servesTwoPins = entry.code == PINPAD_OP_MODIFY_NEW && entry.NeedsCurrent();
    return GetPinLengths(token, servesTwoPins ? nullptr : entry.GetSubject());
}

template <typename Structure>
void FillCommonFields(Structure& structure, const CP11CardToken& token, const pad_entry& entry)
{
    const CK_ULONG timeout = token.GetULong(CKA_EID_TOKEN_DLGTIMEOUT);
    const pin_lengths lengths = GetLengths(token, entry);
    structure.bTimerOut = static_cast<uint8_t>((timeout != 0 ? timeout : kDefaultTimeout) / kMillisecondsPerSecond);
    structure.bTimerOut2 = structure.bTimerOut;
    structure.bmPINBlockString = entry.code == PINPAD_OP_MODIFY_NEW ? lengths.longest : entry.blockSize;
    structure.bmPINLengthFormat = 0;
    structure.wPINMaxExtraDigit = static_cast<uint16_t>((lengths.shortest << 8) + lengths.longest);
    structure.bEntryValidationCondition = kEndsWithEnter;
    structure.wLangId = GetPinPadLanguage(token.GetString(CKA_EID_TOKEN_LANGUAGE));
    std::fill(std::begin(structure.bTeoPrologue), std::end(structure.bTeoPrologue), uint8_t{0});
}

void FillVerify(PIN_VERIFY_STRUCTURE& structure, const CP11CardToken& token, const pad_entry& entry)
{
    FillCommonFields(structure, token, entry);
    structure.bmFormatString = kAsciiFromFirstByte;
    structure.bNumberMessage = 1;
    structure.bMsgIndex = kEnter;
    BKMD_BuildPinPadVerify(structure.abData, entry.GetSubjectIndex(),
                           token.GetULong(CKA_EID_TOKEN_SESSION_PIN_EXT_CALL) != 0);
}

uint8_t GetTryLimit(const BKMD_PIN_INFO* pin) { return pin != nullptr ? pin->tryLimit : kNoTryLimit; }

void FillModify(PIN_MODIFY_STRUCTURE& structure, const CP11CardToken& token, const pad_entry& entry)
{
    const bool isFirstPin = entry.code == PINPAD_OP_MODIFY_NEW;
    const bool asksCurrent = !isFirstPin || (!entry.isPuk && entry.NeedsCurrent());
    FillCommonFields(structure, token, entry);
    structure.bmFormatString = kAsciiBehindHead;
    // The command's first value has the full length, whatever the one to which the card pads PINs.
    structure.bInsertionOffsetNew = kLongestOwnerPin;
    structure.bInsertionOffsetOld = isFirstPin ? kLongestOwnerPin : 0;
    structure.bConfirmPIN = asksCurrent ? kCurrentAndNew : kNewOnly;
    structure.bNumberMessage = asksCurrent ? 3 : 2;
    structure.bMsgIndex1 = asksCurrent ? kEnter : kEnterNew;
    structure.bMsgIndex2 = asksCurrent ? kEnterNew : kConfirm;
    structure.bMsgIndex3 = asksCurrent ? kConfirm : kEnter;

    if (entry.code == PINPAD_OP_UNBLOCK)
        BKMD_BuildPinPadChange(structure.abData, true, entry.adminIndex, entry.userIndex, GetTryLimit(entry.user));
    else
        BKMD_BuildPinPadChange(structure.abData, isFirstPin, entry.GetSubjectIndex(), entry.GetSubjectIndex(),
                               GetTryLimit(entry.GetSubject()));
}

unsigned long GetCommandLength(unsigned long operation)
{
    switch (operation & kOperationCodeMask) {
    case PINPAD_OP_VERIFY:
        return kPinPadVerifyLength;
    case PINPAD_OP_MODIFY_NEW:
    case PINPAD_OP_MODIFY:
    case PINPAD_OP_UNBLOCK:
        return kPinPadChangeLength;
    default:
        return 0;
    }
}

void LogFetchedAnswer(const uint8_t* answer, size_t length)
{
    if (length < kStatusWordLength)
        return;
    const unsigned status = answer[length - 2] << 8 | answer[length - 1];
    LogPrint(LOG_INFO, "GetResponce[len] = %zu\n", length);
    LogPrint(status == kSuccess ? LOG_INFO : LOG_ERROR, "GetResponce[SW] = 0x%.2X <<<\n", status);
}

} // namespace

unsigned long CPinDialogs::PinPadDataInit(unsigned long operation)
{
    return CMethodFrame(kEidDialect, __func__, operation).Run([&] { return GetCommandLength(operation); });
}

unsigned long CPinDialogs::PinPadDataModify(unsigned long operation, void* structure, unsigned long size)
{
    return CMethodFrame(kEidDialect, __func__, operation, structure, size).Run([&] {
        const pad_entry entry = DescribeEntry(m_card, operation);
        if (entry.code == PINPAD_OP_VERIFY)
            FillVerify(*static_cast<PIN_VERIFY_STRUCTURE*>(structure), m_token, entry);
        else if (GetCommandLength(operation) != 0)
            FillModify(*static_cast<PIN_MODIFY_STRUCTURE*>(structure), m_token, entry);
        return 0UL;
    });
}

void CPinDialogs::PinPadDataFinal(unsigned long operation, const void* data, unsigned long length)
{
    // The pad's thread can't report a failure. Without a session PIN the login that waits for it fails.
    CMethodFrame(kEidDialect, __func__, operation, data, length).Run([&] {
        if ((operation & kOperationCodeMask) == PINPAD_OP_VERIFY)
            GetFailureOf([&] { keepSessionPin(operation, static_cast<const uint8_t*>(data), length); });
    });
}

void CPinDialogs::keepSessionPin(unsigned long operation, const uint8_t* data, size_t length)
{
    // Before any other command, which would make the card forget it.
    const bool isToFetch = length == 0 && m_token.GetULong(CKA_EID_TOKEN_SESSION_PIN_EXT_CALL) != 0;
    const CSecureBytes sessionPin = isToFetch ? fetchSessionPin() : CSecureBytes(data, data + length);
    const uint32_t role = IsPukOperation(operation) ? m_card.FindAdminRole() : BK_MD_ROLE_USER;

    CTokenAuthenticator& authenticator = m_login.GetAuthenticator();
    GetFailureOf([&] { authenticator.DeAuthenticate(); });
    authenticator.Init(role, sessionPin.data(), sessionPin.size(), BKMD_AUTHENTICATION_SESSION_PIN);
}

CSecureBytes CPinDialogs::fetchSessionPin()
{
    LogPrint(LOG_INFO, "External session PIN call execution.\n");
    std::optional<pending_answer> answer = m_card.FetchPendingAnswer(LogFetchedAnswer);
    return answer && answer->isGiven ? std::move(answer->data) : CSecureBytes();
}

bool CPinDialogs::IsSpeEnabled(const char* readerName)
{
    return CMethodFrame(kEidDialect, __func__, readerName).Run([&] {
        const auto* files = reinterpret_cast<const char*>(m_token.GetBytes(CKA_EID_TOKEN_CONFIGURATION_PATH));
        return IsPinPadAllowed(readerName, files, [](const std::string& name, const std::string& entry) {
            return !entry.empty() && name.size() > entry.size() && name.find(entry) != std::string::npos;
        });
    });
}

} // namespace eid
