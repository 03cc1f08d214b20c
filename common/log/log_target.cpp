/*
 * Turns a target text into a CLogTarget. The kind's prefix is found first and sets the default
 * number; then the options in parentheses are cut off the end, and what remains is split into path
 * and number. Fields that are left out keep their defaults. The helpers fill the target as they
 * go, and ParseLogTarget resets it when one of them fails.
 */
#include "common/log/log_target.h"

#include "common/bytes/number_text.h"
#include "common/bytes/path_text.h"
#include "common/linux/process_info.h"

#include <tuple>
#include <vector>

namespace {

struct kind_prefix
{
    std::string_view prefix;
    CLogTarget::EKind kind;
    // Stands when the text gives no number of its own: no size limit for a file, port 9999 for
    // UDP, 0 for the terminal.
    uint64_t number;
};
constexpr kind_prefix kKinds[] = {
    {"file:", CLogTarget::File, CLogTarget::kNoLimit},
    {"udp:", CLogTarget::Udp, 9999},
    {"term:", CLogTarget::Terminal, 0},
};
constexpr size_t kLongestPath = 511;

const kind_prefix* FindKind(std::string_view text)
{
    for (const kind_prefix& row : kKinds)
        if (text.substr(0, row.prefix.size()) == row.prefix)
            return &row;
    return nullptr;
}

/// A number of the settings, with "k" and "M" behind it. An empty text keeps what is there.
bool ParseLogNumber(std::string_view text, uint64_t* number)
{
    if (text.empty())
        return true;
    const size_t digits = text.find_first_of("kM");
    uint64_t value;
    // Without a unit, digits is npos and the whole text is parsed.
    if (!ParseNumber(text.substr(0, digits), &value, INT64_MAX))
        return false;
    // Starts at the first unit letter. Units are decimal and multiply: "1M" is 1000000 and "2kk"
    // is 2000000. Digits behind a unit are accepted but don't count.
    for (char ch : text.substr(digits == text.npos ? text.size() : digits)) {
        if (ch == 'k' || ch == 'M')
            value *= ch == 'k' ? 1000 : 1000000;
        else if (ch < '0' || ch > '9')
            return false;
    }
    *number = value;
    return true;
}

/// The fields between the semicolons; a last one that is empty doesn't count.
std::vector<std::string_view> SplitOptions(std::string_view text)
{
    std::vector<std::string_view> fields;
    while (!text.empty()) {
        const size_t end = text.find(';');
        fields.push_back(text.substr(0, end));
        // Also steps over the semicolon, so "0x7f;;;3" gives four fields, two of them empty, while
        // "5;" gives one.
        text.remove_prefix(end == text.npos ? text.size() : end + 1);
    }
    return fields;
}

bool ParseOptions(std::string_view text, CLogTarget* target, size_t maxOptions)
{
    std::vector<std::string_view> fields = SplitOptions(text);
    // Counted before the resize below, which would hide surplus fields.
    if (fields.size() > maxOptions)
        return false;
    // Missing fields become empty, and an empty field changes nothing. The indexes up to 5 are
    // valid from here on.
    fields.resize(kLogOptions);
    if (!fields[4].empty())
        target->extraText = fields[4];
    return ParseLogNumber(fields[0], &target->formatFlags) && ParseLogNumber(fields[1], &target->levelMask) &&
           ParseLogNumber(fields[2], &target->maxIndent) && ParseLogNumber(fields[3], &target->rotationCount) &&
           ParseLogNumber(fields[5], &target->dumpLimit);
}

/// Takes the options off the end of the text.
bool TakeOptions(std::string_view* text, CLogTarget* target, size_t maxOptions)
{
    // The text has at least a kind's prefix, so back() and the size minus 2 are valid. An empty
    // "()" is no option list and stays in the path.
    if (text->back() != ')' || text->substr(text->size() - 2) == "()")
        return true;
    const size_t start = text->rfind('(');
    if (start == text->npos)
        return false;
    std::string_view options = text->substr(start + 1, text->size() - start - 2);
    text->remove_suffix(text->size() - start);
    return ParseOptions(options, target, maxOptions);
}

bool Parse(std::string_view text, CLogTarget* target, size_t maxOptions)
{
    const kind_prefix* kind = FindKind(text);
    if (kind == nullptr)
        return false;
    target->kind = kind->kind;
    target->number = kind->number;
    // Before the search for the colon, since an option's text may contain one.
    if (!TakeOptions(&text, target, maxOptions))
        return false;

    const size_t start = kind->prefix.size();
    // For "file:/tmp/a:1M" this is the colon before "1M". For "file:/tmp/a" it is the prefix's
    // own, which lies before start and so means that there is no number.
    size_t colon = text.rfind(':');
    if (text.substr(colon + 1, 1) == "\\")
        colon -= 2; // that one belongs to a drive letter
    // "file:C:\a" comes here too: the step back by 2 lands on the prefix's colon, and the path is
    // "C:\a".
    if (colon < start)
        colon = text.size();
    target->path = text.substr(start, colon - start);
    if (target->kind == CLogTarget::File)
        target->path = ExpandLogPath(target->path, HasRaisedRights());
    return colon == text.size() || ParseLogNumber(text.substr(colon + 1), &target->number);
}

} // namespace

bool CLogTarget::operator==(const CLogTarget& other) const
{
    // Each field of the target must be in this list: Configure leaves the log as it is when the
    // targets compare equal, so a field left out could be changed without effect.
    auto fields = [](const CLogTarget& t) {
        return std::tie(t.kind, t.path, t.number, t.formatFlags, t.levelMask, t.maxIndent, t.rotationCount, t.extraText,
                        t.dumpLimit);
    };
    return fields(*this) == fields(other);
}

bool IsLogTargetText(std::string_view text) { return FindKind(text) != nullptr; }

bool ParseLogTarget(std::string_view text, CLogTarget* target, size_t maxOptions)
{
    *target = {};
    if (Parse(text, target, maxOptions))
        return true;
    *target = {};
    return false;
}

std::string ExpandLogPath(const std::string& path, bool raisedRights)
{
    if (raisedRights || path.find('%') == path.npos)
        return path;
    return ExpandPath(path, kLongestPath);
}
