/// What some PIN pads want differently, as the older generation knows them.
#include "reader/pinpad_readers.h"

#include "common/bytes/path_text.h"
#include "reader/pinpad.h"

#include <PCSC/reader.h>
#include <algorithm>

namespace {

constexpr unsigned long kFlagBits = 0xF0000000;
constexpr uint8_t kLongestPin = 15;
constexpr uint8_t kEndsWithTimeout = 0x04; // a condition for the end of an entry

/// The numbers of the texts on a reader's display.
struct prompts
{
    uint8_t verify;
    uint8_t current;
    uint8_t first; // entry of the new value
    uint8_t second;
};

/// For unblocking: the PUK, then the new PIN twice.
constexpr prompts kUnblockPrompts = {0, 3, 1, 2};

/// A PIN_VERIFY_STRUCTURE or a PIN_MODIFY_STRUCTURE, whichever the operation has.
class CEntry
{
public:
    CEntry(unsigned long operation, uint8_t* structure) : m_operation(operation), m_structure(structure) {}

    bool Is(unsigned long code) const { return (m_operation & 0xFFFF) == code; }
    bool IsFlagged() const { return (m_operation & kFlagBits) != 0; }
    bool IsForPuk() const { return (m_operation & kFlagBits) == PINPAD_OP_FLAG_PUK; }
    uint8_t CountPrompts() const { return GetModify().bNumberMessage; }

    /// For the fields that both structures have.
    template <typename Change>
    void Edit(const Change& change) const
    {
        if (Is(PINPAD_OP_VERIFY))
            change(GetVerify());
        else
            change(GetModify());
    }

    void SetPrompts(const prompts& texts) const
    {
        if (Is(PINPAD_OP_VERIFY)) {
            GetVerify().bMsgIndex = texts.verify;
        } else if (Is(PINPAD_OP_MODIFY_NEW)) {
            SetNewValuePrompts(texts);
        } else {
            GetModify().bMsgIndex1 = texts.current;
            GetModify().bMsgIndex2 = texts.first;
            GetModify().bMsgIndex3 = texts.second;
        }
    }
    void SetNewValuePrompts(const prompts& texts) const
    {
        GetModify().bMsgIndex1 = texts.first;
        GetModify().bMsgIndex2 = texts.second;
    }

private:
    PIN_VERIFY_STRUCTURE& GetVerify() const { return *reinterpret_cast<PIN_VERIFY_STRUCTURE*>(m_structure); }
    PIN_MODIFY_STRUCTURE& GetModify() const { return *reinterpret_cast<PIN_MODIFY_STRUCTURE*>(m_structure); }

    const unsigned long m_operation;
    uint8_t* const m_structure;
};

/// What most readers do: one set of texts for the PIN, one for a flagged operation, and one for unblocking.
void SetUsualPrompts(const CEntry& entry, const prompts& flagged)
{
    constexpr prompts kPinPrompts = {0, 0, 1, 2};
    entry.SetPrompts(entry.Is(PINPAD_OP_UNBLOCK) ? kUnblockPrompts : entry.IsFlagged() ? flagged : kPinPrompts);
}

/// The low byte of the limits is the longest length.
uint16_t WithLongestPin(uint16_t limits) { return (limits & 0xFF00) | kLongestPin; }

/// Bits in the high byte of the language make it say PUK.
void ModifyForOmniKey3821(const CEntry& entry)
{
    SetUsualPrompts(entry, {0, 0, 1, 2});
    const uint16_t language = entry.Is(PINPAD_OP_UNBLOCK) ? 0x0600 : entry.IsForPuk() ? 0x0E00 : 0;
    entry.Edit([&](auto& structure) { structure.wLangId |= language; });
}

void ModifyForGemaltoCT710(const CEntry& entry)
{
    SetUsualPrompts(entry, {3, 0x20, 0x21, 0x22});
    entry.Edit([](auto& structure) {
        if ((structure.wPINMaxExtraDigit & 0xFF) > kLongestPin)
            structure.wPINMaxExtraDigit = WithLongestPin(structure.wPINMaxExtraDigit);
    });
}

void ModifyForDraxell(const CEntry& entry) { SetUsualPrompts(entry, {3, 3, 4, 5}); }

void ModifyForAcs(const CEntry& entry)
{
    constexpr prompts kPin = {0x20, 0x20, 0x21, 0x22};
    constexpr prompts kPuk = {0x23, 0x23, 0x24, 0x25};
    entry.Edit([](auto& structure) {
        structure.bEntryValidationCondition |= kEndsWithTimeout;
        structure.wPINMaxExtraDigit = WithLongestPin(structure.wPINMaxExtraDigit);
    });
    if (!entry.Is(PINPAD_OP_UNBLOCK))
        entry.SetPrompts(entry.IsFlagged() ? kPuk : kPin);
    else if (entry.CountPrompts() == 3 && !entry.IsFlagged())
        entry.SetPrompts({0, kPuk.current, kPin.first, kPin.second});
    else if (entry.CountPrompts() == 2 && (entry.IsForPuk() || !entry.IsFlagged()))
        entry.SetNewValuePrompts(entry.IsForPuk() ? kPuk : kPin);
}

} // namespace

struct CPinPadReaderKind
{
    const char* names[2];
    bool hasDisplay; // whatever the reader itself says
    bool takesEscapeApdus;
    void (*modify)(const CEntry& entry); // null: the structure stays as it is
};

namespace {

// The first one with a part of the reader's name serves it.
constexpr CPinPadReaderKind kKinds[] = {
    {{"CardMan 3821"}, false, false, ModifyForOmniKey3821},
    {{"Ezio Shield", "IDBridge CT7xx"}, false, false, ModifyForGemaltoCT710},
    {{"Dell Smart Card Reader Keyboard"}, true, false, nullptr},
    {{"Brenk+ Draxell", "Draxell"}, true, true, ModifyForDraxell},
    {{"ACS APG8201-B2", "APG8201-B2"}, true, false, ModifyForAcs},
};

} // namespace

CPinPad_Reader::CPinPad_Reader(const char* readerName) : m_kind(nullptr)
{
    const auto serves = [&](const CPinPadReaderKind& kind) {
        return ContainsAnyNoCase(readerName, kind.names, kind.names[1] != nullptr ? 2 : 1);
    };
    if (const auto* kind = std::find_if(std::begin(kKinds), std::end(kKinds), serves); kind != std::end(kKinds))
        m_kind = kind;
}

bool CPinPad_Reader::HasFeature(unsigned long id, bool current) const
{
    return current || (m_kind != nullptr && ((id == PINPAD_CAP_HAS_DISPLAY && m_kind->hasDisplay) ||
                                             (id == PINPAD_CAP_ESCAPE_APDU && m_kind->takesEscapeApdus)));
}

void CPinPad_Reader::Modify(unsigned long operation, uint8_t* structure) const
{
    if (m_kind != nullptr && m_kind->modify != nullptr)
        m_kind->modify(CEntry(operation, structure));
}
