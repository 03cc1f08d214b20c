/// Secure messaging from the card's side.
#pragma once

#include "tests/card/card_command.h"

class IasSession
{
public:
    /// Keys for `size` bytes each from what host and card agreed on.
    IasSession(const Bytes& agreed, size_t size);

    /// Replaces the command by what it protects. Refuses a missing or wrong object; the session is then over.
    void unwrap(CardCommand& command);
    /// Protects data and status of the answer; `spoil` makes one bit of the MAC wrong.
    Bytes wrap(const CardAnswer& answer, uint8_t ins, bool spoil = false);

    const Bytes& encryptionKey() const { return m_encryptionKey; }
    const Bytes& macKey() const { return m_macKey; }

private:
    Bytes vector() const;

    Bytes m_encryptionKey;
    Bytes m_macKey;
    Bytes m_counter = Bytes(16); // grows before each command and each answer
};
