#include "tests/card/simcard/orders.h"

#include <iostream>
#include <sstream>
#include <stdexcept>

const char kOrders[] = R"(  insert                      put the card into the reader
  remove                      take it out
  fault KIND COUNT [INS] [VALUE]
                              a fault at the COUNTth command from now, or the COUNTth with the instruction byte INS:
                              status (answers the status word VALUE), lost (does the command, but the answer is lost),
                              silent (answers nothing until it is reset, as after an interrupted supply), remove,
                              reset (by another program), mac (spoils the answer's protection),
                              result (spoils a signature or a plaintext)
  save                        write the state file now
  quit                        as the end of input
)";

Orders::Orders(SimulatedCard& card, StateFile& state, const std::string& reader)
    : m_card(card), m_state(state), m_reader(reader), m_plug(card)
{
    m_plug.onCommandDone = [this] {
        try {
            m_state.write(m_card);
        } catch (const std::runtime_error& error) {
            std::cerr << error.what() << std::endl;
        }
    };
}

void Orders::insert()
{
    if (!m_plug.isInserted() && !m_plug.insert(m_reader))
        throw std::runtime_error("no virtual reader at " + m_reader + ": start the PC/SC service, then 'insert'");
}

bool Orders::follow(const std::string& order)
{
    std::istringstream words(order);
    std::string verb;
    words >> verb;
    if (verb == "quit")
        return false;
    if (verb == "insert") {
        insert();
    } else if (verb == "remove") {
        m_plug.remove();
    } else if (verb == "fault") {
        orderFault(words);
    } else if (verb == "save") {
        if (m_state.path().empty())
            throw std::runtime_error("no state file: start with --state FILE");
        std::lock_guard<std::mutex> lock(m_plug.cardLock());
        m_state.write(m_card);
    } else if (verb == "help") {
        std::cout << kOrders;
    } else {
        throw std::runtime_error("unknown order '" + verb + "'; try 'help'");
    }
    return true;
}

void Orders::orderFault(std::istream& words)
{
    std::string kind;
    int count = 0;
    int ins = kAnyIns;
    int value = -1;
    words >> kind >> count;
    const std::optional<CardFault> fault = cardFaultByName(kind);
    bool isComplete = !words.fail() && count > 0 && fault;
    words >> std::hex >> ins >> value;
    if (ins > 0xFF && value < 0) // no instruction byte, so it is the value
        value = std::exchange(ins, kAnyIns);
    isComplete = isComplete && (words >> std::ws).eof() && ins <= 0xFF && value <= 0xFFFF;
    if (!isComplete || (fault == CardFault::Status && value < 0))
        throw std::runtime_error("fault KIND COUNT [INS] [VALUE]; try 'help'");
    std::lock_guard<std::mutex> lock(m_plug.cardLock());
    m_card.fault(*fault, count, ins, static_cast<uint16_t>(value));
}
