/// What the generations do differently in the conversation about a PIN, as far as it is a number or one condition.
#pragma once

#include <cstdint>

/// The same for a card module and its PIN-entry program.
struct pinui_generation
{
    /// Parameters with higher ids don't exist.
    uint64_t lastParam;
    /// Of the operation word. An operation with another bit is refused; another flag is not looked at.
    uint64_t knownOperationBits;
    /// An attribute of the type ATTR_TYPE_LONG arrives as a number. Otherwise it arrives as its four bytes.
    bool readsSignedNumbers;
    /// A forced close sends a final request ahead, and does not wait for its answer.
    bool sendsEarlyFinal;
    /// The format of the log line of a server that stops listening: the error number twice.
    const char* listenFailure;
};

extern const pinui_generation kPinuiGeneration;

/// Whether Init, Show and Final log the current provider also when they refuse because of it. Not in the record,
/// because the older module and its program disagree on it.
extern const bool kLogsProviderOfRefusal;
