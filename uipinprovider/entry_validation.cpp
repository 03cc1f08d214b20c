#include "uipinprovider/entry_validation.h"

#include "uipinprovider/generation.h"

#include <algorithm>
#include <iterator>

namespace {

// Nothing is too short for any value, also where the card names no minimum.
bool IsTooShort(std::string_view value, const value_limits& limits)
{
    return value.size() < std::max<uint64_t>(limits.min, 1);
}

bool IsTooLong(std::string_view value, const value_limits& limits) { return value.size() > limits.max; }

bool IsDigit(char character) { return character >= '0' && character <= '9'; }

bool IsWithin(std::string_view value, const value_limits& limits)
{
    return !IsTooShort(value, limits) && !IsTooLong(value, limits);
}

const char* FindCurrentFault(const pin_dialog_mode& mode, std::string_view value, const value_limits& limits)
{
    return IsWithin(value, limits) ? nullptr : GetCurrentLengthComplaint(mode, IsTooShort(value, limits));
}

/// A value is too short only once both entries are: until then the second is still being typed.
const char* FindNewFault(const pin_dialog_mode& mode, std::string_view value, std::string_view confirmation,
                         const value_limits& limits)
{
    if (IsTooShort(value, limits) && IsTooShort(confirmation, limits))
        return GetNewLengthComplaint(mode, true);
    if (IsTooLong(value, limits) || IsTooLong(confirmation, limits))
        return GetNewLengthComplaint(mode, false);
    return value != confirmation ? GetDifferenceComplaint(mode) : nullptr;
}

} // namespace

entry_verdict CheckEntry(const pin_dialog_mode& mode, const entered_values& entered, bool isNewEdited)
{
    const auto& [current, fresh, confirmation] = entered.values;
    const char* currentFault = current ? FindCurrentFault(mode, *current, entered.currentLimits) : nullptr;
    const char* newFault = fresh ? FindNewFault(mode, *fresh, confirmation.value_or(""), entered.newLimits) : nullptr;

    const bool isNewJudged = isNewEdited || (currentFault == nullptr) == kProgramGeneration.complainsOfNewValuesLast;
    const char* fault = isNewJudged && newFault != nullptr ? newFault : currentFault;
    return {currentFault == nullptr && newFault == nullptr,
            fault == nullptr ? kUsableStatus : status_line{STATUS_WARNING, fault},
            std::all_of(std::begin(entered.values), std::end(entered.values), [](const auto& value) {
                return !value || std::all_of(value->begin(), value->end(), IsDigit);
            })};
}

std::optional<EPinEntry> FindDueEntry(const entered_values& entered)
{
    const auto& [current, fresh, confirmation] = entered.values;
    if (current && !IsWithin(*current, entered.currentLimits))
        return PIN_ENTRY_CURRENT;
    if (fresh && !IsWithin(*fresh, entered.newLimits))
        return PIN_ENTRY_NEW;
    return fresh != confirmation ? std::optional(PIN_ENTRY_CONFIRMATION) : std::nullopt;
}
