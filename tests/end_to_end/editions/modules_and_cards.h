/// A card module of each generation, and the proxy, each with a card that it serves.
#pragma once

#include "tests/card/eid/eid_card.h"
#include "tests/card/ias_card.h"

struct ModulesAndCards
{
    IasCard iasCard{IasProfile()};
    EidCard eidCard{EidProfile()};
    const struct
    {
        const char* module;
        SimulatedCard& card;
    } rows[3]{
        {"/usr/local/lib/libtalvokcm11.so", iasCard},
        {"/usr/local/lib/libtalvocm11.so", eidCard},
        {"/usr/local/lib/libtalvoproxyp11.so", iasCard},
    };
};
