/// Commands and answers of ISO/IEC 7816-4 as a simulated card handles them.
#pragma once

#include "tests/card/bytes.h"

#include <optional>

struct CardCommand
{
    /// Short lengths only; nothing when the lengths don't fit.
    static std::optional<CardCommand> parse(const Bytes& frame);

    uint16_t p1p2() const { return static_cast<uint16_t>(p1 << 8 | p2); }

    uint8_t cla = 0;
    uint8_t ins = 0;
    uint8_t p1 = 0;
    uint8_t p2 = 0;
    Bytes data;
    std::optional<size_t> le; // 256 for 00
};

struct CardAnswer
{
    CardAnswer() = default;
    CardAnswer(Bytes answerData) : data(std::move(answerData)) {}

    Bytes data;
    uint16_t status = 0x9000;
};

/// A status word that tells how many bytes there are; 00 for 256 and more.
inline uint16_t countStatus(uint16_t status, size_t count) { return status | (count < 256 ? count : 0); }

/// Thrown by whatever refuses a command.
struct CardRefusal
{
    explicit CardRefusal(uint16_t word) : status(word) {}
    uint16_t status;
};

/// Refuses unless it holds.
inline void demand(bool holds, uint16_t status)
{
    if (!holds)
        throw CardRefusal(status);
}
