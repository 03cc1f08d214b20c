/// Whether the entered values can be used, and what to tell the user about them.
#pragma once

#include "uipinprovider/pin_dialog_texts.h"

#include <optional>
#include <string_view>

struct value_limits
{
    uint64_t min = 0;
    uint64_t max = UINT64_MAX;
};

struct entered_values
{
    std::optional<std::string_view> values[PIN_ENTRY_COUNT]; // none where the dialog doesn't ask
    value_limits currentLimits;
    value_limits newLimits;
};

struct entry_verdict
{
    bool isUsable;
    status_line status;
    bool isOnlyDigits; // A card may take letters; mostly they come from a keyboard that needs Shift for digits.
};

/// What is wrong with the new value comes first while one of its fields is edited; for the other case see
/// `program_generation`.
entry_verdict CheckEntry(const pin_dialog_mode& mode, const entered_values& entered, bool isNewEdited);

/// The first value that can't be used yet; none when all can.
std::optional<EPinEntry> FindDueEntry(const entered_values& entered);
