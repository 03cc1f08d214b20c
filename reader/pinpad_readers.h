/// What some PIN pads want differently.
#pragma once

#include <cstdint>

struct CPinPadReaderKind;

/// The peculiarities of the reader with this name; of an unknown one there are none.
class CPinPad_Reader
{
public:
    explicit CPinPad_Reader(const char* readerName);

    bool IsKnown() const { return m_kind != nullptr; }

    /// A PINPAD_CAP_ number, with what the reader itself says of it.
    bool HasFeature(unsigned long id, bool current) const;

    /// Sets messages, language and length in the entry's structure as this reader understands them.
    void Modify(unsigned long operation, uint8_t* structure) const;

private:
    const CPinPadReaderKind* m_kind;
};
