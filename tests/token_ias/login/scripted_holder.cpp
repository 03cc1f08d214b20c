/*
 * Lets a test decide beforehand what the holder does in each dialog, and read afterwards what the
 * dialog was given. will() queues one line per dialog, and each start of the shell script takes
 * the first line off the queue and hands it to the fake PIN program. That program's journal is
 * turned into ShownDialog records by takeDialogs(), which also empties it, so a second call
 * returns only later dialogs.
 */
#include "tests/token_ias/login/scripted_holder.h"

#include <sstream>

std::optional<uint64_t> ShownDialog::number(uint64_t id) const
{
    const auto found = parameters.find(id);
    return found != parameters.end() ? std::optional(std::stoul(found->second)) : std::nullopt;
}

ScriptedHolder::ScriptedHolder()
{
    m_folder.Write("scripts", "");
    m_folder.Write("pin_program", R"sh(#!/bin/sh
cd "${0%/*}"
export PIN_PROGRAM_JOURNAL=journal PIN_PROGRAM_SCRIPT="describe $(head -n 1 scripts)"
sed -i 1d scripts
exec )sh" FAKE_PIN_PROGRAM " \"$@\"\n");
    std::filesystem::permissions(program(), std::filesystem::perms::owner_all);
    // Signing comes last, because the signature has to cover the finished script.
    EXPECT_EQ(0, system((SIGN_MODULE " " + program()).c_str()));
}

ModuleSetup ScriptedHolder::at(ModuleSetup setup) const
{
    return withSettings("P11PinProvider=" + program(), std::move(setup));
}

void ScriptedHolder::will(const std::string& script) const
{
    m_folder.Write("scripts", m_folder.Read("scripts") + script + "\n");
}

std::vector<ShownDialog> ScriptedHolder::takeDialogs() const
{
    std::istringstream journal(m_folder.Read("journal"));
    m_folder.Write("journal", "");
    std::vector<ShownDialog> dialogs;
    // A line "parameter 5 a b" leaves " 5 a b" in rest; the search from index 1 skips the leading
    // blank, so parameter 5 becomes "a b". A line "pin=1234 accepted" adds "1234 accepted;" to the
    // entries.
    for (std::string word, rest; journal >> word && std::getline(journal, rest);) {
        if (word == "init")
            dialogs.emplace_back();
        else if (word == "parameter")
            dialogs.back().parameters[std::stoul(rest)] = rest.substr(rest.find(' ', 1) + 1);
        else if (word.rfind("pin=", 0) == 0)
            dialogs.back().entries += word.substr(word.find('=') + 1) + rest + ";";
    }
    return dialogs;
}

ShownDialog ScriptedHolder::takeDialog() const
{
    const std::vector<ShownDialog> dialogs = takeDialogs();
    EXPECT_EQ(1u, dialogs.size());
    return dialogs.empty() ? ShownDialog() : dialogs.back();
}
