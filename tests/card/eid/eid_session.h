/// Secure messaging from the eiD card's side: triple DES, with one chain of MACs over commands and answers.
#pragma once

#include "tests/card/card_command.h"

class EidSession
{
public:
    // Bits of the level that the host chooses.
    static constexpr uint8_t kCommandMac = 0x01;
    static constexpr uint8_t kCommandEncryption = 0x02;
    static constexpr uint8_t kAnswerMac = 0x10;
    static constexpr uint8_t kAnswerEncryption = 0x20;

    /// The card's challenge is its sequence counter and six random bytes.
    EidSession(const Bytes& staticKey, const Bytes& hostChallenge, const Bytes& cardChallenge);

    /// The answer to the host's challenge: the card's own, and its cryptogram.
    const Bytes& greeting() const { return m_greeting; }

    /// Checks the host's cryptogram and MAC, and takes the level from P1.
    void authenticate(const CardCommand& command);
    /// 0 until the host has authenticated itself.
    uint8_t level() const { return m_level; }

    /// Makes the plain command of a protected one, or refuses it.
    void unwrap(CardCommand& command);
    /// An answer without data stays as it is, and does not move the chain.
    Bytes wrap(const Bytes& data, bool spoilMac);

private:
    Bytes nextMac(const Bytes& data);
    void checkMac(const CardCommand& plain, const Bytes& mac);

    Bytes m_encryptionKey;
    Bytes m_macKey;
    Bytes m_greeting;
    Bytes m_hostCryptogram;
    Bytes m_chain;
    uint8_t m_level = 0;
};
