/// What the measurements with a card share.
#pragma once

#include "tests/card/simulated_card.h"

#include <cstdlib>

/// Answers at once, so that only the layers count.
class QuickCard final : public SimulatedCard
{
public:
    Bytes atr() const override { return {0x3B, 0x80, 0x01, 0x81}; }
    void power(bool) override {}
    void reset() override {}
    std::string save() const override { return {}; }

private:
    Bytes answer(const Bytes&) override { return m_answer; }

    const Bytes m_answer{0x90, 0x00};
};

/// Does nothing to the card.
constexpr uint8_t kPinState[] = {0x00, 0x20, 0x00, 0x81, 0x00};

inline void Require(bool good)
{
    if (!good)
        abort(); // a failure would be fast
}
