/// What the generations of the card module do differently in this room, as far as it is a number or one condition.
#pragma once

struct reader_generation
{
    unsigned long answerRoom; // in bytes, for one answer of the card with its status word
    /// With T=1, a command whose answer didn't fit is sent once more, with the room that the reader asked for.
    bool repeatsForLongAnswer;
    /// On a PIN pad, the status word 63Cx means x tries left. Otherwise the whole second byte counts them.
    bool readsIsoTries;
    /// On a PIN pad, the status word 6983 means a blocked PIN. Otherwise it is an error like any other.
    bool readsIsoBlocked;
};

extern const reader_generation kReaderGeneration;
