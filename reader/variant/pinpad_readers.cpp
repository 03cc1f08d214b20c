#include "reader/pinpad_readers.h"

#include "common/bytes/path_text.h"
#include "reader/pinpad.h"

#include <PCSC/reader.h>
#include <algorithm>

namespace {

enum EOperation
{
    kModifyNew,
    kVerify,
    kModify,
    kUnblock,
    kOperationCount
};

/// What a reader shows during one operation.
struct CDisplay
{
    uint8_t messages[3];    // The numbers of its prompts (bMsgIndex), in the order in which it asks for the values.
    uint8_t pukMessages[3]; // The same when the operation is about a PUK.
    uint8_t language;       // These bits are set in the high byte of wLangId.
    uint8_t pukLanguage;
};

// The prompts that CCID defines, and the one that these readers add.
constexpr uint8_t kEnterPin = 0;
constexpr uint8_t kNewPin = 1;
constexpr uint8_t kRepeatPin = 2;
constexpr uint8_t kEnterPuk = 3;
// Each maker has a way of its own to ask for the other values of a PUK.
constexpr uint8_t kEzioOldPuk = 0x20;
constexpr uint8_t kEzioNewPuk = 0x21;
constexpr uint8_t kEzioRepeatPuk = 0x22;
constexpr uint8_t kDraxellNewPuk = 4;
constexpr uint8_t kDraxellRepeatPuk = 5;
// A CardMan chooses the wording of its prompts by bits of the language.
constexpr uint8_t kCardManPuk = 0x0E;
constexpr uint8_t kCardManUnblock = 0x06;

constexpr unsigned long kPukMask = 0xF0000000;
constexpr uint8_t kUnblockWithoutPuk[] = {kNewPin, kRepeatPin};
constexpr uint8_t kLongestPin = 15;

} // namespace

struct CPinPadReaderKind
{
    const char* names[2];
    unsigned long capabilities[2]; // It has these whatever it says itself.
    bool changesDisplay;
    bool limitsLength;                  // It takes no PIN longer than kLongestPin.
    CDisplay displays[kOperationCount]; // In the order of EOperation: new value only, verify, change, unblock.
};

namespace {

constexpr CPinPadReaderKind kKinds[] = {
    // clang-format off
    {{"CardMan 3821"}, {}, /* changesDisplay */ true, /* limitsLength */ false,
     {{{kNewPin, kRepeatPin},            {kNewPin, kRepeatPin},            0,               kCardManPuk},
      {{kEnterPin},                      {kEnterPin},                      0,               kCardManPuk},
      {{kEnterPin, kNewPin, kRepeatPin}, {kEnterPin, kNewPin, kRepeatPin}, 0,               kCardManPuk},
      {{kEnterPuk, kNewPin, kRepeatPin}, {kEnterPuk, kNewPin, kRepeatPin}, kCardManUnblock, kCardManUnblock}}},
    {{"Ezio Shield", "IDBridge CT7xx"}, {}, /* changesDisplay */ true, /* limitsLength */ true,
     {{{kNewPin, kRepeatPin},            {kEzioNewPuk, kEzioRepeatPuk},              0, 0},
      {{kEnterPin},                      {kEnterPuk},                                0, 0},
      {{kEnterPin, kNewPin, kRepeatPin}, {kEzioOldPuk, kEzioNewPuk, kEzioRepeatPuk}, 0, 0},
      {{kEnterPuk, kNewPin, kRepeatPin}, {kEnterPuk, kNewPin, kRepeatPin},           0, 0}}},
    {{"Dell Smart Card Reader Keyboard"}, {PINPAD_CAP_HAS_DISPLAY},
     /* changesDisplay */ false, /* limitsLength */ false, {}},
    {{"Brenk+ Draxell", "Draxell"}, {PINPAD_CAP_HAS_DISPLAY, PINPAD_CAP_ESCAPE_APDU},
     /* changesDisplay */ true, /* limitsLength */ false,
     {{{kNewPin, kRepeatPin},            {kDraxellNewPuk, kDraxellRepeatPuk},            0, 0},
      {{kEnterPin},                      {kEnterPuk},                                    0, 0},
      {{kEnterPin, kNewPin, kRepeatPin}, {kEnterPuk, kDraxellNewPuk, kDraxellRepeatPuk}, 0, 0},
      {{kEnterPuk, kNewPin, kRepeatPin}, {kEnterPuk, kNewPin, kRepeatPin},               0, 0}}},
    // clang-format on
};

const CPinPadReaderKind* FindKind(const char* readerName)
{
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
    const unsigned long index = (operation & 0xFFFF) - PINPAD_OP_MODIFY_NEW;
    const CDisplay& display = m_kind->displays[index];
    const bool puk = operation & kPukMask;
    const uint8_t* messages = puk ? display.pukMessages : display.messages;
    const uint16_t language = static_cast<uint16_t>((puk ? display.pukLanguage : display.language) << 8);

    if (index == kVerify) {
        auto* verify = reinterpret_cast<PIN_VERIFY_STRUCTURE*>(structure);
        verify->bMsgIndex = messages[0];
        verify->wLangId |= language;
        if (m_kind->limitsLength)
            verify->wPINMaxExtraDigit = LimitLength(verify->wPINMaxExtraDigit);
        return;
    }
    auto* modify = reinterpret_cast<PIN_MODIFY_STRUCTURE*>(structure);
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
