/// A smart card in software, as a reader sees it.
#pragma once

#include "tests/card/card_faults.h"

/// No threads, no clock, no files, no sockets. One thread at a time.
class SimulatedCard
{
public:
    virtual ~SimulatedCard() = default;

    virtual Bytes atr() const = 0;

    // Both forget all volatile state. A card without power gives no answers.
    virtual void power(bool on) = 0;
    virtual void reset() = 0;

    /// The answer with its status word; empty when the transmission failed.
    Bytes transmit(const Bytes& command);

    /// The lasting state as text, from which a card can be made again.
    virtual std::string save() const = 0;

    /// At the count-th command from now, or the count-th with this instruction byte.
    void fault(CardFault kind, int count, int ins = kAnyIns, uint16_t value = 0)
    {
        m_faults.add({kind, count, ins, value});
    }

    /// Forgets those that have not happened yet.
    void clearFaults() { m_faults = {}; }

    /// True once after the card has left its reader by itself.
    bool takeRemoval() { return std::exchange(m_removed, false); }
    /// Whether it was reset in a way that the host is told of.
    bool takeToldReset() { return std::exchange(m_toldReset, false); }

protected:
    virtual Bytes answer(const Bytes& command) = 0;

    /// The fault that the present answer is to have, if it is one inside the answer.
    std::optional<CardFault> spoilt() const { return m_spoilt; }
    bool spoilsMac() const { return m_spoilt == CardFault::Mac; }
    /// What a private key has made, as the card answers it.
    Bytes spoilResult(Bytes result) const
    {
        if (m_spoilt == CardFault::Result && !result.empty())
            result.back() ^= 1;
        return result;
    }

private:
    CardFaults m_faults;
    bool m_removed = false;
    bool m_toldReset = false;
    std::optional<CardFault> m_spoilt;
};
