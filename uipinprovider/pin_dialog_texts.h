/// What the PIN dialog says in each mode, in English: look a text up in the catalogue before you show it.
#pragma once

#include "uipinprovider/dialog_mode.h"

#include <optional>
#include <string>

/// Marks a text for the catalogues.
#ifndef N_ // as the toolkit has it
#define N_(text) text
#endif

/// The window's title and the operation's name.
const char* GetTitleText(const pin_dialog_mode& mode);
const char* GetPinPadPrompt(const pin_dialog_mode& mode);

/// An initialisation asks for the PUK when it is known how many tries that has.
const char* GetCurrentLabel(const pin_dialog_mode& mode, bool areTriesKnown);
const char* GetNewLabel(const pin_dialog_mode& mode);
const char* GetConfirmationLabel(const pin_dialog_mode& mode);

// --- The status line

enum EStatusIcon
{
    STATUS_OK,
    STATUS_INFO,
    STATUS_WARNING,
    STATUS_ERROR,
    STATUS_ICON_COUNT,
};

struct status_line
{
    EStatusIcon icon;
    const char* text;            // "%d" stands for the tries left
    bool areTriesBehind = false; // after " : "
};

constexpr status_line kUsableStatus = {STATUS_OK, N_("The entered value can be used.")};

/// Signed, because that is how the number is shown.
using tries_left = std::optional<int32_t>;

status_line GetFirstStatus(const pin_dialog_mode& mode, tries_left tries);
/// Refused: a value has just cost a try.
status_line GetStatus(const pin_dialog_mode& mode, tries_left tries, bool isRefused);

const char* GetCurrentLengthComplaint(const pin_dialog_mode& mode, bool isTooShort);
const char* GetNewLengthComplaint(const pin_dialog_mode& mode, bool isTooShort);
const char* GetDifferenceComplaint(const pin_dialog_mode& mode);

// --- How long a cached PIN can be used

const char* GetCacheTimeText(int seconds);
/// Puts the time into the translated text.
std::string FillCacheTime(std::string text, int seconds);
