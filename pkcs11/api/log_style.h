/// Where the generations write the framework's log lines differently, and the text of a line can't tell how.
#pragma once

#include <cstdint>

struct log_style
{
    uint64_t argumentMask;        // the bits of a number that an entry line shows
    const char* exportedResult;   // the format of an exported function's last line: name, code, the code's name
    bool misnamesMethods;         // a few last lines name another method; see CLogFrame::ReturnsAs
    bool indentsFailedWait;       // the error line of C_WaitForSlotEvent stands inside the call
    uint64_t searchTemplateLevel; // at which a search dumps its template
    uint64_t mechanismInfoLevel;  // at which CP11Token::GetMechanismInfo names the mechanism
    uint64_t signedDataLevel;     // at which a token dumps what it is to sign
    bool indentsRefusedKeyParts;  // the dump of a value that key generation refuses stands one step deeper
};

extern const log_style kLogStyle;
