/// What the card program does at the word of whoever types.
#pragma once

#include "tests/card/card_plug.h"
#include "tests/card/simcard/state_file.h"

extern const char kOrders[];

/// A card, the reader it goes into, and the file that keeps it.
class Orders
{
public:
    Orders(SimulatedCard& card, StateFile& state, const std::string& reader);

    /// Puts the card into the reader, unless it is there.
    void insert();
    /// Throws std::runtime_error for an order that can't be followed. False ends the program.
    bool follow(const std::string& order);

private:
    void orderFault(std::istream& words);

    SimulatedCard& m_card;
    StateFile& m_state;
    const std::string m_reader;
    CardPlug m_plug;
};
