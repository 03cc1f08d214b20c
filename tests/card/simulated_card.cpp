#include "tests/card/simulated_card.h"

Bytes SimulatedCard::transmit(const Bytes& command)
{
    const std::optional<CardFaults::Order> fault = m_faults.next(command);
    if (!fault)
        return answer(command);

    switch (fault->kind) {
    case CardFault::Status:
        return twoBytes(fault->value);
    case CardFault::Lost:
        answer(command);
        return {};
    case CardFault::Remove:
        power(false);
        m_removed = true;
        return {};
    case CardFault::Reset:
        reset();
        return answer(command);
    case CardFault::Mac:
        break;
    }
    m_spoilMac = true;
    const Bytes spoilt = answer(command);
    m_spoilMac = false;
    return spoilt;
}
