/// What a PIN dialog asks for, as far as its rows and texts depend on it.
#pragma once

#include "pinui/ui_pin_params.h"

/// The values that a dialog can ask for, in the order of their rows.
enum EPinEntry
{
    PIN_ENTRY_CURRENT,
    PIN_ENTRY_NEW,
    PIN_ENTRY_CONFIRMATION,
    PIN_ENTRY_COUNT,
};

struct pin_dialog_mode
{
    pin_dialog_mode() = default;
    explicit pin_dialog_mode(uint64_t operationWord, uint64_t deviceType = UI_PIN_PP_DEVICE_DIALOG)
        : kind(operationWord & UI_PIN_PP_TYPE_MASK), operation(operationWord & UI_PIN_PP_OP_MASK),
          flags(operation == UI_PIN_PP_OP_INITIALIZE ? 0 : operationWord & 0xFF000),
          isPinPad(deviceType == UI_PIN_PP_DEVICE_PINPAD)
    {}

    /// Everything that is no PIN is worded as a PUK.
    bool IsPin() const { return kind == UI_PIN_PP_TYPE_PIN; }
    /// The mark in the header; the wording needs the flag alone.
    bool HasSignatureMark() const { return (flags & UI_PIN_PP_FLAG_SIGNATURE_PIN) != 0; }
    bool HasSignatureWording() const { return flags == UI_PIN_PP_FLAG_SIGNATURE_PIN; }

    uint64_t kind = 0;      // UI_PIN_PP_TYPE_...
    uint64_t operation = 0; // UI_PIN_PP_OP_...
    uint64_t flags = 0;
    bool isPinPad = false; // the values are entered on the reader
};

/// Which rows the dialog has besides header, status, buttons and details.
struct pin_dialog_rows
{
    bool hasPinPad;
    bool hasCurrent;
    bool hasNew; // with its confirmation
    bool hasCache;
};

/// An initialisation asks for a current value only when something is known of it.
inline pin_dialog_rows GetRows(const pin_dialog_mode& mode, bool isCacheOffered, bool isCurrentKnown)
{
    if (mode.isPinPad)
        return {true, false, false, false};
    const bool isVerify = mode.operation == UI_PIN_PP_OP_VERIFY;
    return {false, mode.operation != UI_PIN_PP_OP_INITIALIZE || isCurrentKnown, !isVerify, isVerify && isCacheOffered};
}
