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
    case CardFault::Silent:
        power(false);
        return {};
    case CardFault::Remove:
        power(false);
        m_removed = true;
        return {};
    case CardFault::Reset:
        reset();
        m_toldReset = fault->value != 0;
        return answer(command);
    case CardFault::Mac:
    case CardFault::Result:
        break;
    }
    m_spoilt = fault->kind;
    const Bytes spoilt = answer(command);
    m_spoilt.reset();
    return spoilt;
}
