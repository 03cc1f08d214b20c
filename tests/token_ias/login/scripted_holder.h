/// A card holder who answers the token's dialogs by scripts, and remembers what they showed.
#pragma once

#include "pinui/ui_pin_params.h"
#include "tests/token_ias/login/card_pins.h"

#include <map>

struct ShownDialog
{
    /// Nothing for a parameter that the dialog did not get.
    std::optional<uint64_t> number(uint64_t id) const;
    uint64_t operation() const { return number(UI_PIN_PP_OPERATION).value_or(0); }

    std::map<uint64_t, std::string> parameters;
    std::string entries; // "1111 refused;1234 accepted;"
};

/// Sits at a signed PIN program, which plays the words of tests/pinui/fake_program.
class ScriptedHolder
{
public:
    ScriptedHolder();

    /// Makes this the token's PIN program.
    ModuleSetup at(ModuleSetup setup = {}) const;

    /// For the next dialog that has none yet. A dialog without a script is cancelled.
    void will(const std::string& script) const;
    /// Those for which no dialog has come.
    void forgetScripts() const { m_folder.Write("scripts", ""); }

    /// Since the last call.
    std::vector<ShownDialog> takeDialogs() const;
    /// The same when there must have been one.
    ShownDialog takeDialog() const;
    bool isShown() const { return m_folder.Read("journal").find("show ") != std::string::npos; }

    std::string program() const { return m_folder.GetPath("pin_program"); }

private:
    CTemporaryFolder m_folder;
};
