/// The log on standard output.
#include "common/log/log_writer.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <iterator>

namespace {

constexpr std::string_view kColourTerminals[] = {"linux", "xterm", "xterm-color", "Eterm", "rxvt", "rxvt-unicode"};
constexpr const char* kColours[] = {"", "\033[32m", "\033[31m", "\033[33m", "\033[35m", "\033[34m"};
constexpr const char* kReset = "\033[0m";

bool ShowsColours()
{
    const char* terminal = getenv("TERM");
    return terminal != nullptr &&
           std::find(std::begin(kColourTerminals), std::end(kColourTerminals), terminal) != std::end(kColourTerminals);
}

class CLogTerminal : public CLogWriter
{
public:
    explicit CLogTerminal(const CLogTarget& target) : m_target(target) {}

    bool Write(const std::string& text, uint64_t colour) override
    {
        const bool coloured = m_target.number != 0 && m_showsColours && colour > 0 && colour < std::size(kColours);
        fprintf(stdout, "%s%s%s", coloured ? kColours[colour] : "", text.c_str(), coloured ? kReset : "");
        fflush(stdout);
        return true;
    }

private:
    const CLogTarget& m_target;
    const bool m_showsColours = ShowsColours();
};

} // namespace

std::unique_ptr<CLogWriter> OpenLogTerminal(const CLogTarget& target) { return std::make_unique<CLogTerminal>(target); }
