/// Values in the structures with which a PIN pad is asked for a PIN, whatever the card.
#pragma once

#include <cstdint>

/// The part of a dialog's operation that says what is done, without the kind of PIN.
constexpr unsigned long kOperationCodeMask = 0xFFFF;

constexpr uint8_t kAsciiFromFirstByte = 0x82; // bmFormatString: ASCII digits, from the first byte of the data on
constexpr uint8_t kEndsWithEnter = 2;         // bEntryValidationCondition

// bConfirmPIN: the new PIN is typed twice, with or without another PIN before it.
constexpr uint8_t kNewOnly = 1;
constexpr uint8_t kCurrentAndNew = 3;

// The reader's prompts.
constexpr uint8_t kEnter = 0;
constexpr uint8_t kEnterNew = 1;
constexpr uint8_t kConfirm = 2;
