/// The module with scripted readers, as a test's host program has it.
#pragma once

#include "reader/channel.h"
#include "tests/pkcs11/module/scripted/scripted_module.h"
#include "tests/support/loaded_module.h"

class CScriptedHost : public CLoadedModule
{
public:
    CScriptedHost()
        : CLoadedModule(SCRIPTED_MODULE), Play(GetSymbol<decltype(&PlayEvent)>("PlayEvent")),
          GetTokenCount(GetSymbol<decltype(&CountTokens)>("CountTokens")),
          SetTrouble(GetSymbol<decltype(&SetTokenTrouble)>("SetTokenTrouble"))
    {}

    /// The slot of a waiting event, or -1 for none.
    long TakeEvent() const
    {
        CK_SLOT_ID slot = 0;
        CK_RV rv = (*this)->C_WaitForSlotEvent(CKF_DONT_BLOCK, &slot, nullptr);
        EXPECT_TRUE(rv == CKR_OK || rv == CKR_NO_EVENT) << rv;
        return rv == CKR_OK ? static_cast<long>(slot) : -1;
    }

    const decltype(&PlayEvent) Play;
    const decltype(&CountTokens) GetTokenCount;
    const decltype(&SetTokenTrouble) SetTrouble;
};

constexpr char kFirstReader[] = "First Reader 00 00"; // there from the beginning, with a card
constexpr char kSecondReader[] = "Second";
