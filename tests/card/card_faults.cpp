#include "tests/card/card_faults.h"

std::optional<CardFault> cardFaultByName(const std::string& name)
{
    constexpr struct
    {
        const char* name;
        CardFault fault;
    } rows[] = {
        {"status", CardFault::Status}, {"lost", CardFault::Lost},   {"silent", CardFault::Silent},
        {"remove", CardFault::Remove}, {"reset", CardFault::Reset}, {"mac", CardFault::Mac},
        {"result", CardFault::Result},
    };
    for (const auto& row : rows)
        if (name == row.name)
            return row.fault;
    return std::nullopt;
}

std::optional<CardFaults::Order> CardFaults::next(const Bytes& command)
{
    std::optional<Order> due;
    for (auto order = m_orders.begin(); order != m_orders.end();) {
        const bool matches = order->ins == kAnyIns || (command.size() > 1 && command[1] == order->ins);
        if (matches && --order->count <= 0 && !due) {
            due = *order;
            order = m_orders.erase(order);
        } else {
            ++order;
        }
    }
    return due;
}
