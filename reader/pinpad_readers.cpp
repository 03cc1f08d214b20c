/*
 * Keeps a table of reader models that want other message numbers, language bits or PIN lengths
 * than the preset ones. The constructor looks the name up once and keeps a pointer into that
 * constant table, so copies are cheap and nothing is owned. HasFeature adds what the model is
 * known to have, and Modify patches a structure already filled for the operation. A name without
 * an entry gives a null pointer, and both then change nothing.
 */
#include "reader/pinpad_readers.h"

#include "common/bytes/path_text.h"
#include "reader/pinpad.h"

#include <PCSC/reader.h>
#include <algorithm>

namespace {

// The order follows the operation codes from PINPAD_OP_MODIFY_NEW on, since Modify uses the
// difference as index into displays.
enum EOperation
{
    kModifyNew,
    kVerify,
    kModify,
    kUnblock,
    kOperationCount
};

/// Numbers of the texts on the reader's display, and bits for the high byte of the language.
struct CDisplay
{
    uint8_t messages[3];
    uint8_t pukMessages[3];
    uint8_t language;
    uint8_t pukLanguage;
};

// Covers PINPAD_OP_FLAG_PUK but neither the signature flag nor the no-retry flag, which lie in the
// byte's lower half.
constexpr unsigned long kPukMask = 0xF0000000;
constexpr uint8_t kUnblockWithoutPuk[] = {1, 2};
constexpr uint8_t kLongestPin = 15;

} // namespace

struct CPinPadReaderKind
{
    const char* names[2];
    unsigned long capabilities[2]; // whatever the reader itself says
    bool changesDisplay;
    bool limitsLength; // knows no PIN longer than kLongestPin
    CDisplay displays[kOperationCount];
};

namespace {

constexpr CPinPadReaderKind kKinds[] = {
    // clang-format off
    {{"CardMan 3821"}, {}, true, false,
     {{{1, 2}, {1, 2}, 0, 0x0E},
      {{0}, {0}, 0, 0x0E},
      {{0, 1, 2}, {0, 1, 2}, 0, 0x0E},
      {{3, 1, 2}, {3, 1, 2}, 0x06, 0x06}}},
    {{"Ezio Shield", "IDBridge CT7xx"}, {}, true, true,
     {{{1, 2}, {0x21, 0x22}, 0, 0},
      {{0}, {3}, 0, 0},
      {{0, 1, 2}, {0x20, 0x21, 0x22}, 0, 0},
      {{3, 1, 2}, {3, 1, 2}, 0, 0}}},
    {{"Dell Smart Card Reader Keyboard"}, {PINPAD_CAP_HAS_DISPLAY}, false, false, {}},
    {{"Brenk+ Draxell", "Draxell"}, {PINPAD_CAP_HAS_DISPLAY, PINPAD_CAP_ESCAPE_APDU}, true, false,
     {{{1, 2}, {4, 5}, 0, 0},
      {{0}, {3}, 0, 0},
      {{0, 1, 2}, {3, 4, 5}, 0, 0},
      {{3, 1, 2}, {3, 1, 2}, 0, 0}}},
    // clang-format on
};

const CPinPadReaderKind* FindKind(const char* readerName)
{
    // The first match wins. A kind with a single name has null in the second place, which the
    // count keeps out of the comparison.
    for (const CPinPadReaderKind& kind : kKinds)
        if (ContainsAnyNoCase(readerName, kind.names, kind.names[1] != nullptr ? 2 : 1))
            return &kind;
    return nullptr;
}

/// Only the low byte of the limits is the longest length.
uint16_t LimitLength(uint16_t limits) { return limits & 0xF0 ? (limits & 0xFF00) | kLongestPin : limits; }

} // namespace

CPinPad_Reader::CPinPad_Reader(const char* readerName) : m_kind(FindKind(readerName)) {}

bool CPinPad_Reader::HasFeature(unsigned long id, bool current) const
{
    return current ||
           (m_kind != nullptr && std::count(std::begin(m_kind->capabilities), std::end(m_kind->capabilities), id) > 0);
}

void CPinPad_Reader::Modify(unsigned long operation, uint8_t* structure) const
{
    if (m_kind == nullptr || !m_kind->changesDisplay)
        return;
    // Relies on a code from 0x1001 to 0x1004, as Prepare ensures. A PUK check on an Ezio Shield
    // gives index 1 and message 3 instead of 0.
    const unsigned long index = (operation & 0xFFFF) - PINPAD_OP_MODIFY_NEW;
    const CDisplay& display = m_kind->displays[index];
    const bool puk = operation & kPukMask;
    const uint8_t* messages = puk ? display.pukMessages : display.messages;
    const uint16_t language = static_cast<uint16_t>((puk ? display.pukLanguage : display.language) << 8);

    if (index == kVerify) {
        auto* verify = reinterpret_cast<PIN_VERIFY_STRUCTURE*>(structure);
        verify->bMsgIndex = messages[0];
        // Adds bits and keeps the rest: English 0x0409 with 0x0E in the high byte becomes 0x0E09.
        verify->wLangId |= language;
        // Limits of 0x0419, 4 to 25 digits, become 0x040F; 0x040C is short enough and stays.
        if (m_kind->limitsLength)
            verify->wPINMaxExtraDigit = LimitLength(verify->wPINMaxExtraDigit);
        return;
    }
    auto* modify = reinterpret_cast<PIN_MODIFY_STRUCTURE*>(structure);
    // An unblocking set to two messages has no entry for the PUK, so it takes the texts for a new
    // value. That array has two elements, and the third must not be read.
    const bool asksThree = index == kModify || (index == kUnblock && modify->bNumberMessage != 2);
    if (index == kUnblock && !asksThree)
        messages = kUnblockWithoutPuk;
    modify->bMsgIndex1 = messages[0];
    modify->bMsgIndex2 = messages[1];
    if (asksThree)
        modify->bMsgIndex3 = messages[2];
    modify->wLangId |= language;
    if (m_kind->limitsLength)
        modify->wPINMaxExtraDigit = LimitLength(modify->wPINMaxExtraDigit);
}
