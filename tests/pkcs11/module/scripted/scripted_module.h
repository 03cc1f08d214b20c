/// How a test plays the readers and cards of libscriptedp11.so.
#pragma once

extern "C" {

/// Reports EVT_CHANNEL_ bits for a reader, as the monitor thread would.
void PlayEvent(const char* readerName, unsigned long event);
/// Tokens alive.
int CountTokens();

enum ETokenTrouble
{
    TOKEN_TROUBLE_NONE,
    TOKEN_TROUBLE_UNKNOWN_CARD,    // IsKnown says no
    TOKEN_TROUBLE_IS_KNOWN_THROWS, // an int
    TOKEN_TROUBLE_INITIALIZE_FAILS,
    TOKEN_TROUBLE_FINALIZE_THROWS,
    TOKEN_TROUBLE_SLOW_SESSIONS, // 100 ms to open one
    TOKEN_TROUBLE_CHANNEL_FAILS, // to open, after it has reported reader and card
};
void SetTokenTrouble(int trouble);
}
