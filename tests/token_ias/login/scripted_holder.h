/// A holder of an IAS card who answers the token's dialogs by scripts.
#pragma once

#include "tests/token/fixture/scripted_dialogs.h"
#include "tests/token_ias/login/card_pins.h"

class ScriptedHolder : public ScriptedDialogs
{
public:
    /// Makes this the token's PIN program.
    ModuleSetup at(ModuleSetup setup = {}) const { return withSettings(setting(), std::move(setup)); }
};
