#include "base/cardlib/transport/status_tables.h"

namespace {

constexpr uint16_t kSuccess = 0x9000;
constexpr uint16_t kNotAllowed = 0x6985;
constexpr uint16_t kNoSuchInformation = 0x6986;
constexpr uint16_t kFunctionNotSupported = 0x6A81;
constexpr uint16_t kWrongParameters = 0x6B00;

constexpr uint8_t kSw1PinBlocked = 0x62;
constexpr uint8_t kSw1PinWrong = 0x63;
constexpr uint8_t kSw1WrongLength = 0x67;
constexpr uint8_t kSw2TriesUnknown = 0xFF;

struct meaning
{
    uint16_t status;
    BKMD_RESULT result;
    uint16_t mask = 0xFFFF;
};
constexpr uint16_t kAnySw2 = 0xFF00;

constexpr meaning kFileCommands[] = {
    {0x6201, kErrorFileExists},      {0x6202, kErrorDirNotEmpty},      {kNotAllowed, SCARD_W_SECURITY_VIOLATION},
    {0x6A82, SCARD_E_DIR_NOT_FOUND}, {0x6A83, SCARD_E_FILE_NOT_FOUND}, {0x6A84, SCARD_E_WRITE_TOO_MANY},
};
constexpr meaning kKeyCommands[] = {
    {kNotAllowed, SCARD_W_SECURITY_VIOLATION},
    {0x6A80, SCARD_E_NO_KEY_CONTAINER},
    {0x6A82, SCARD_E_NO_KEY_CONTAINER},
    {0x6A83, SCARD_E_NO_FILE},
};
constexpr meaning kPinCommands[] = {
    {kSw1PinBlocked << 8, SCARD_W_CHV_BLOCKED, kAnySw2}, {kSw1PinWrong << 8, SCARD_W_WRONG_CHV, kAnySw2},
    {kSw1WrongLength << 8, SCARD_W_WRONG_CHV, kAnySw2},  {kNotAllowed, SCARD_W_WRONG_CHV},
    {kWrongParameters, SCARD_E_INVALID_PARAMETER},
};
constexpr meaning kSecuredCommands[] = {
    {kNotAllowed, SCARD_W_SECURITY_VIOLATION},
};

template <size_t Rows>
BKMD_RESULT Check(const meaning (&table)[Rows], const BKMD_TRANSPORT& transport, size_t expectedLength)
{
    for (const meaning& row : table)
        if ((transport.GetStatusWord() & row.mask) == row.status)
            return row.result;
    return BKMD_Transport_CheckStatus(transport, expectedLength);
}

BKMD_RESULT Expect(bool condition) { return condition ? 0 : SCARD_E_UNEXPECTED; }

} // namespace

BKMD_RESULT BKMD_Transport_CheckStatus(const BKMD_TRANSPORT& transport, size_t expectedLength)
{
    return Expect(transport.GetStatusWord() == kSuccess &&
                  (expectedLength == kAnyLength || transport.responseLength == expectedLength));
}

BKMD_RESULT BKMD_CheckResponse(const BKMD_TRANSPORT& transport, size_t minimumLength)
{
    return Expect(transport.GetStatusWord() == kSuccess && transport.responseLength >= minimumLength);
}

BKMD_RESULT BKMD_CheckInfoStatus(const BKMD_TRANSPORT& transport, size_t minimumLength, bool* available)
{
    const uint16_t status = transport.GetStatusWord();
    if (available != nullptr && (status == kSuccess || status == kNoSuchInformation))
        *available = status == kSuccess;
    return BKMD_CheckResponse(transport, minimumLength);
}

BKMD_RESULT BKMD_CheckFileStatus(const BKMD_CARD_DATA& card, size_t expectedLength)
{
    return Check(kFileCommands, card.transport, expectedLength);
}

BKMD_RESULT BKMD_CheckReadStatus(const BKMD_CARD_DATA& card, size_t minimumLength)
{
    if (card.transport.sw1 != kSw1MoreData)
        if (BKMD_RESULT result = BKMD_CheckFileStatus(card, kAnyLength))
            return result;
    return Expect(card.transport.responseLength >= minimumLength);
}

BKMD_RESULT BKMD_CheckKeyStatus(const BKMD_CARD_DATA& card, size_t expectedLength)
{
    return Check(kKeyCommands, card.transport, expectedLength);
}

BKMD_RESULT BKMD_CheckSecureStatus(const BKMD_CARD_DATA& card)
{
    return Check(kSecuredCommands, card.transport, kAnyLength);
}

BKMD_RESULT BKMD_CheckPinStatus(const BKMD_CARD_DATA& card, int* triesLeft)
{
    const BKMD_TRANSPORT& transport = card.transport;
    if (triesLeft != nullptr) {
        if (transport.sw1 == kSw1PinBlocked)
            *triesLeft = 0;
        else if (transport.sw1 == kSw1PinWrong)
            *triesLeft = transport.sw2 == kSw2TriesUnknown ? BK_MD_TRIES_UNKNOWN : transport.sw2;
        else if (transport.sw1 == kSw1WrongLength)
            *triesLeft = BK_MD_TRIES_WRONG_LENGTH;
    }
    return Check(kPinCommands, transport, kAnyLength);
}

BKMD_RESULT BKMD_IsNoFileStatus(const BKMD_TRANSPORT& transport)
{
    return transport.GetStatusWord() == kFunctionNotSupported ? SCARD_E_NO_FILE : 0;
}

bool BKMD_IsWrongParametersStatus(const BKMD_CARD_DATA& card)
{
    return card.transport.GetStatusWord() == kWrongParameters;
}
