#include "base/ground/trace_wording.h"

#include "common/log/log.h"

#include <cstdio>
#include <cstring>
#include <string_view>

namespace {

constexpr uint64_t kDropped = 0;
constexpr uint64_t kSameLevel = UINT64_MAX;
constexpr uint64_t kPlain = LOG_DATA; // a line without a level, written whatever the mask
constexpr uint64_t kFrame = LOG_ENTER | LOG_LEAVE;
constexpr const char* kTheRest = nullptr; // all that follows the beginning

struct wording
{
    uint64_t levels;
    std::string_view beginning; // of the finished text
    const char* piece;          // of the text; a line without it is not meant
    const char* newPiece;
    uint64_t newLevel;
};

// The first row that fits decides. Every row acts in tests/base/log_story, or for PIN dialogs in
// tests/base/pin_program.
constexpr wording kWordings[] = {
    // Readers. Events have other numbers.
    {LOG_ERROR, "SCardGetAttrib(", "", "", LOG_WARNING},
    {LOG_INFO, "Event       = 0x01000000", "0x01000000", "0x00000001", kPlain},
    {LOG_INFO, "Event       = 0x02000000", "0x02000000", "0x00000002", kPlain},
    {LOG_INFO, "Event       = 0x04000000", "0x04000000", "0x00000004", kPlain},
    {LOG_INFO, "Event       = 0x08000000", "0x08000000", "0x00000008", kPlain},
    {LOG_INFO, "Event       = 0x10000000", "0x10000000", "0x00000010", kPlain},
    {LOG_INFO, "Reader      = ", "", "", kPlain},
    {LOG_INFO, "Channel(", ") = ", ") = ", kPlain},

    // PIN dialogs
    {LOG_ENTER, "CUIPinManager::CUIPinManager()", "()", "((nil))", kSameLevel},
    {kFrame, "CCommEventThread::", "", "CCommUIPinProvider::", kSameLevel},
    {kFrame, "CCommNotifyThread::", "", "CCommUIPinManager::", kSameLevel},

    // Manager, slots and tokens
    {LOG_LEAVE, "CP11Manager::SetModuleName(", "SetModuleName", "SetConfig", kSameLevel},
    {LOG_INFO, "Slot channel ", "", "", kPlain},
    {LOG_INFO, "Token's slot ", "Token's", "Token", kPlain},
    {LOG_ENTER, "CP11Token::IsKnown()()", "()()", "()", kSameLevel},
    {LOG_ERROR, "CP11Token::", "", "", LOG_EXCEPTION},
    {LOG_LEAVE, "CP11Token::FindMechanism(", kTheRest, " )\n", kSameLevel},
    {LOG_ENTER, "CP11Token::GetSession(", ",true)", ",TRUE)", kSameLevel},
    {LOG_ENTER, "CP11Token::GetSession(", ",false)", ",FALSE)", kSameLevel},

    // Sessions and objects
    {LOG_ENTER, "CP11Session::GetObject(", ",true)", ",TRUE)", kSameLevel},
    {LOG_ENTER, "CP11Session::GetObject(", ",false)", ",FALSE)", kSameLevel},
    {LOG_WARNING, "Object class not specified", "", "", kDropped},
    {LOG_INFO, "RSA public key(", "handle  :", "handle :", kSameLevel},
    {LOG_ERROR, "CP11Template::", "", "", LOG_EXCEPTION},
    {LOG_ERROR, "Attribute [ CKA_MODULUS_BITS ] value invalid (", "", "", kDropped},
};

} // namespace

bool RewordForTrace(trace_line& line)
{
    for (const wording& row : kWordings) {
        if ((row.levels & line.level) == 0 || strncmp(line.text, row.beginning.data(), row.beginning.size()) != 0)
            continue;
        char* piece = row.piece == kTheRest ? line.text + row.beginning.size() : strstr(line.text, row.piece);
        if (piece == nullptr)
            continue;
        const trace_line former = line;
        const size_t at = piece - line.text;
        const char* behind = row.piece == kTheRest ? "" : former.text + at + strlen(row.piece);
        snprintf(piece, sizeof line.text - at, "%s%s", row.newPiece, behind);
        if (row.newLevel != kSameLevel)
            line.level = row.newLevel;
        return row.newLevel != kDropped;
    }
    return true;
}
