/// What an edition of the card module is called. Shared code reads it here; the linker brings the edition's own.
#pragma once

struct edition_identity
{
    const char* moduleName; // in log lines
    const char* moduleVersion;
    const char* configPath;
    const char* manufacturer; // of the library, in CK_INFO
    const char* libraryDescription;
};

extern const edition_identity kEdition;
