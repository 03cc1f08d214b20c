#include "uipinprovider/pin_dialog_texts.h"

#include <cstdio>

namespace {

struct wording
{
    const char* pin;
    const char* puk;
    const char* signaturePin;
    const char* signaturePuk;
};

struct operation_wording
{
    uint64_t operation;
    wording texts;
};

constexpr operation_wording kTitles[] = {
    {UI_PIN_PP_OP_FIRST_CHANGE,
     {N_("First change of PIN"), N_("First change of PUK"), N_("First signature PIN (QPIN) change"),
      N_("First signature PUK (QPUK) change")}},
    {UI_PIN_PP_OP_VERIFY,
     {N_("PIN verification"), N_("PUK verification"), N_("Verification of signature PIN (QPIN)"),
      N_("Verification of signature PUK (QPUK)")}},
    {UI_PIN_PP_OP_CHANGE,
     {N_("PIN change"), N_("PUK change"), N_("Signature PIN (QPIN) change"), N_("Signature PUK (QPUK) change")}},
    {UI_PIN_PP_OP_INITIALIZE, {N_("PIN initialization"), N_("PUK initialization"), "", ""}},
    {UI_PIN_PP_OP_UNBLOCK,
     {N_("PIN unblock"), N_("PIN unblock"), N_("Signature PIN (QPIN) unblock"), N_("Signature PUK (QPUK) unblock")}},
};

constexpr wording kCurrent = {N_("Current PIN"), N_("Current PUK"), N_("Current QPIN"), N_("Current QPUK")};
constexpr operation_wording kCurrentLabels[] = {
    {UI_PIN_PP_OP_FIRST_CHANGE, kCurrent},
    {UI_PIN_PP_OP_VERIFY, {N_("PIN"), N_("PUK"), N_("QPIN"), N_("QPUK")}},
    {UI_PIN_PP_OP_CHANGE, kCurrent},
    {UI_PIN_PP_OP_UNBLOCK, {N_("PUK"), N_("PUK"), N_("PUK"), N_("PUK")}},
};

constexpr wording kNewLabel = {N_("New PIN"), N_("New PUK"), N_("New QPIN"), N_("New QPUK")};
constexpr wording kConfirmationLabel = {N_("New PIN (again)"), N_("New PUK (again)"), N_("New QPIN (again)"),
                                        N_("New QPUK (again)")};

const char* Choose(const wording& texts, const pin_dialog_mode& mode)
{
    if (mode.HasSignatureWording())
        return mode.IsPin() ? texts.signaturePin : texts.signaturePuk;
    return mode.IsPin() ? texts.pin : texts.puk;
}

template <size_t N>
const char* Choose(const operation_wording (&rows)[N], const pin_dialog_mode& mode)
{
    for (const operation_wording& row : rows)
        if (row.operation == mode.operation)
            return Choose(row.texts, mode);
    return "";
}

status_line GetLocked(bool isPin) { return {STATUS_ERROR, isPin ? N_("PIN is locked.") : N_("PUK is locked.")}; }

status_line GetUninitialized(const pin_dialog_mode& mode)
{
    return {STATUS_INFO,
            mode.IsPin() ? N_("PIN has not been initialized yet.") : N_("PUK has not been initialized yet.")};
}

status_line GetRefusal(bool isPin, int32_t tries)
{
    if (tries == 0)
        return GetLocked(isPin);
    if (tries == 1)
        return {STATUS_ERROR,
                isPin ? N_("Bad PIN. Last attempt is available!") : N_("Bad PUK. Last attempt is available!")};
    return {STATUS_ERROR,
            isPin ? N_("Bad PIN value! Remaining attempts : %d") : N_("Bad PUK value. Remaining attempts : %d")};
}

void Replace(std::string& text, const char* placeholder, const std::string& value)
{
    const size_t position = text.find(placeholder);
    if (position != text.npos)
        text.replace(position, 2, value);
}

std::string TwoDigits(int number) { return (number < 10 ? "0" : "") + std::to_string(number); }

} // namespace

const char* GetTitleText(const pin_dialog_mode& mode) { return Choose(kTitles, mode); }

const char* GetPinPadPrompt(const pin_dialog_mode& mode)
{
    const bool isKnown = mode.kind == UI_PIN_PP_TYPE_PIN || mode.kind == UI_PIN_PP_TYPE_PUK;
    switch (isKnown ? mode.operation : 0) {
    case UI_PIN_PP_OP_VERIFY:
    case UI_PIN_PP_OP_CHANGE:
    case UI_PIN_PP_OP_FIRST_CHANGE:
        return Choose({N_("Enter the PIN on the reader keyboard."), N_("Enter the PUK on the reader keyboard."),
                       N_("Enter the QPIN on the reader keyboard."), N_("Enter the QPUK on the reader keyboard.")},
                      mode);
    default:
        return N_("Enter the code on the reader keyboard.");
    }
}

const char* GetCurrentLabel(const pin_dialog_mode& mode, bool areTriesKnown)
{
    if (mode.operation != UI_PIN_PP_OP_INITIALIZE)
        return Choose(kCurrentLabels, mode);
    if (areTriesKnown && mode.IsPin())
        return N_("PUK");
    return mode.kind == UI_PIN_PP_TYPE_PUK ? kCurrent.puk : kCurrent.pin;
}

const char* GetNewLabel(const pin_dialog_mode& mode) { return Choose(kNewLabel, mode); }

const char* GetConfirmationLabel(const pin_dialog_mode& mode) { return Choose(kConfirmationLabel, mode); }

// --- The status line

status_line GetFirstStatus(const pin_dialog_mode& mode, tries_left tries)
{
    if (!tries)
        return mode.isPinPad ? GetUninitialized(mode) : status_line{STATUS_WARNING, GetNewLengthComplaint(mode, true)};
    return *tries == 0 || *tries == 1 ? GetStatus(mode, tries, false)
                                      : status_line{STATUS_INFO, N_("Number of attempts"), true};
}

status_line GetStatus(const pin_dialog_mode& mode, tries_left tries, bool isRefused)
{
    if (!tries && (mode.isPinPad || !isRefused))
        return mode.isPinPad ? GetUninitialized(mode) : kUsableStatus;
    const int32_t count = tries.value_or(0);
    if (isRefused)
        return GetRefusal(mode.IsPin() && mode.operation != UI_PIN_PP_OP_UNBLOCK, count);
    if (count == 0)
        return GetLocked(mode.IsPin());
    if (count == 1)
        return {STATUS_WARNING, N_("The last attempt remains.")};
    return {STATUS_INFO, N_("Remaining attempts : %d")};
}

const char* GetCurrentLengthComplaint(const pin_dialog_mode& mode, bool isTooShort)
{
    if (!isTooShort)
        return mode.IsPin() ? N_("The value of PIN is too long.") : N_("The value of PUK is too long.");
    const bool isPuk =
        !mode.IsPin() || mode.operation == UI_PIN_PP_OP_UNBLOCK || mode.operation == UI_PIN_PP_OP_INITIALIZE;
    return isPuk ? N_("The value of PUK is too short.") : N_("The value of PIN is too short.");
}

const char* GetNewLengthComplaint(const pin_dialog_mode& mode, bool isTooShort)
{
    if (isTooShort)
        return mode.IsPin() ? N_("The new value of PIN is too short.") : N_("The new value of PUK is too short.");
    return mode.IsPin() ? N_("The new value of PIN is too long.") : N_("The new value of PUK is too long.");
}

const char* GetDifferenceComplaint(const pin_dialog_mode& mode)
{
    return mode.IsPin() ? N_("The new values of PIN are different!") : N_("The new values of PUK are different!");
}

// --- How long a cached PIN can be used

const char* GetCacheTimeText(int seconds)
{
    if (seconds > 3600)
        return N_("Use QPIN from internal cache (still %1:%2:%3)");
    if (seconds > 60)
        return N_("Use QPIN from internal cache (still %2:%3)");
    if (seconds > 5)
        return N_("Use QPIN from internal cache (still %5 seconds)");
    if (seconds > 2)
        return N_("Use QPIN from internal cache (still %2 seconds)");
    return N_("Use QPIN from internal cache (still %1 second)");
}

std::string FillCacheTime(std::string text, int seconds)
{
    const bool isClock = seconds > 60;
    const std::string all = std::to_string(seconds);
    Replace(text, "%1", isClock ? TwoDigits(seconds / 3600) : all);
    Replace(text, "%2", isClock ? TwoDigits(seconds > 3600 ? seconds / 60 % 60 : seconds / 60) : all);
    Replace(text, "%3", isClock ? TwoDigits(seconds % 60) : all);
    Replace(text, "%5", all);
    return text;
}
