/// What a module lets others see.
#pragma once

#include "tests/support/read_command.h"

#include <set>
#include <sstream>
#include <string>

/// Each with its version, like "C_Login@@V0.1".
inline std::set<std::string> GetExportedNames(const std::string& module)
{
    std::set<std::string> names;
    std::istringstream lines(ReadCommand("nm -D --defined-only '" + module + "'"));
    for (std::string address, kind, name; lines >> address >> kind >> name;)
        names.insert(name);
    names.erase("V0.1"); // the version's own name, which only some linkers list
    return names;
}

/// Of every module: the functions of PKCS#11.
inline std::set<std::string> GetStandardNames()
{
    return {
#define P11_FUNCTION(name, group) #name "@@V0.1",
#include "pkcs11/api/function_table.def"
#undef P11_FUNCTION
    };
}
