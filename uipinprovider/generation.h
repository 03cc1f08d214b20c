/// What the generations of the PIN-entry program do differently, besides their log and `pinui/generation.h`.
#pragma once

struct program_generation
{
    const char* version;
    /// The customer whose logo takes the place of ours, or null.
    const char* customerWithLogo;
    /// While the current value is edited, a complaint about the new values waits until the current one is right.
    /// Otherwise it shows only as long as the current one is wrong.
    bool complainsOfNewValuesLast;
};

extern const program_generation kProgramGeneration;
