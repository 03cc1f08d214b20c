/// What the card has told. A command takes tens of milliseconds, so a token asks for public files and keys anew only
/// when the change counters in "cardcf" have moved. Its PINs and counters it may ask for several times in a row, and
/// only the first question is sent.
#pragma once

#include "common/bytes/byte_buffer.h"

#include <map>
#include <vector>

/// Whether the command only reads, and can be sent as often as one likes. None under secure messaging counts.
bool IsQuestion(const CBuffer& command);

/// Has to see every command that is sent.
class CKnownAnswers
{
public:
    /// Lasting answers are kept and given from here to the end of the connection's epoch, or to the first command that
    /// may change the card. Those that were kept with other counters are forgotten. The caller has just read the
    /// counters, and nobody is authenticated: so nothing is kept for which the card wants a PIN.
    void Begin(unsigned long epoch, uint32_t counters);
    /// When no answer has come, or one turns out to be bad.
    void Forget();

    /// False when the card has to be asked.
    [[nodiscard]] bool Find(unsigned long epoch, const CBuffer& command, CBuffer& answer);
    /// After the card was asked. The epoch is another one when it was reset meanwhile.
    void Learn(unsigned long epoch, const CBuffer& command, const CBuffer& answer);

private:
    using bytes = std::vector<uint8_t>;
    using answers = std::map<bytes, CBuffer>; // by the question

    answers m_answers; // the same until a counter moves
    uint32_t m_counters = 0;
    unsigned long m_epoch = 0; // in which they are kept and given

    answers m_information; // what was asked in a row, with no other command between
    unsigned long m_informationEpoch = 0;

    bytes m_question;            // the last command, behind those that it continues
    answers* m_memory = nullptr; // where its answer belongs
    bool m_isRepeated = false;   // the next command, once, because the card has named another length for the answer
};
