/// What a card module tells of its slots.
#pragma once

#include "pkcs11/api/cryptoki.h"

#include <functional>
#include <string>

class CP11Module;

struct module_slot
{
    CK_SLOT_ID id;
    bool hasToken;
    std::string description;
    std::string label; // empty when the token tells none
};

/// Asks for the slots and visits each as soon as it is known. Slots without an answer are left out.
void VisitSlots(CP11Module& module, CK_BBOOL tokenPresent, const std::function<void(const module_slot&)>& visit);
