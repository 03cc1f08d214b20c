/// Other programs as a test uses them.
#pragma once

#include <cstdio>
#include <string>

/// What a command writes to its standard output.
inline std::string ReadCommand(const std::string& command)
{
    std::string text;
    FILE* output = popen(command.c_str(), "r");
    for (int c; (c = fgetc(output)) != EOF;)
        text += static_cast<char>(c);
    pclose(output);
    return text;
}
