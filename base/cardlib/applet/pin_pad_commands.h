/// The PIN commands as a reader's PIN pad gets them: with FF where it puts the digits.
#pragma once

#include <cstddef>
#include <cstdint>

constexpr size_t kPinPadVerifyLength = 20;
constexpr size_t kPinPadChangeLength = 37;

/// How many bytes of a change command's data stand before the first PIN.
constexpr uint8_t kPinPadChangeHeadLength = 2;

/// Fills kPinPadVerifyLength bytes. The card answers with a session PIN, or with `fetchedLater` keeps it for GET
/// RESPONSE.
void BKMD_BuildPinPadVerify(uint8_t* command, uint8_t pinIndex, bool fetchedLater);

/// Fills kPinPadChangeLength bytes. A PIN that was never set unblocks itself. The try limit is that of the target.
void BKMD_BuildPinPadChange(uint8_t* command, bool unblocks, uint8_t presentedIndex, uint8_t targetIndex,
                            uint8_t tryLimit);
