/// Faults that a test orders from a simulated card.
#pragma once

#include "tests/card/bytes.h"

#include <optional>

enum class CardFault
{
    Status, // answers a status word and does nothing
    Lost,   // does the command, then the transmission fails
    Silent, // the card's supply is interrupted before the command: it answers nothing until it is reset
    Remove, // the card is gone before the command
    Reset,  // the card has been reset before the command; the host is told only with a value
    Mac,    // one bit of the answer's MAC is wrong
    Result, // one bit of what a private key has made is wrong
};

/// By the names "status", "lost", "silent", "remove", "reset", "mac" and "result".
std::optional<CardFault> cardFaultByName(const std::string& name);

constexpr int kAnyIns = -1;

class CardFaults
{
public:
    struct Order
    {
        CardFault kind;
        int count; // at the count-th matching command from now
        int ins;
        uint16_t value; // of Status and Reset
    };

    void add(const Order& order) { m_orders.push_back(order); }
    /// Counts the command; the order that is due is taken out.
    std::optional<Order> next(const Bytes& command);

private:
    std::vector<Order> m_orders;
};
