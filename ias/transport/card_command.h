/// A command to the card before it is chained, protected and sent.
#pragma once

#include "common/bytes/byte_block.h"

/// Bytes that one command carries or brings, so that they also fit when they are protected.
constexpr uint64_t kIasPiece = 220;

constexpr int kNoLe = -1;       // no data is wanted
constexpr int kLeAll = 0;       // whatever there is
constexpr int kLeOfStatus = -2; // for a question that only the status word answers: with T=1 it needs an Le

/// The order is that of the bytes: {0x00, 0xA4, 0x04, 0x0C, {name, length}}. Borrows its data.
struct s_ias_command
{
    uint8_t cla;
    uint8_t ins;
    uint8_t p1;
    uint8_t p2;
    CByteRun data = {nullptr, 0};
    int le = kNoLe;
    /// The data is a PIN or a key: it is recorded nowhere, and goes out in no other way than it was meant to.
    bool secret = false;
};

/// Asks how often the card was reset and the applet selected, and which applet it is.
inline constexpr s_ias_command kGetSelection{0x00, 0xCA, 0xDF, 0x38, {}, kLeAll};
