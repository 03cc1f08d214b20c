/// What an edition of the card module is called. Shared code reads it here; the linker brings the edition's own.
#pragma once

#include <cstdint>

struct edition_identity
{
    const char* moduleName; // in log lines
    const char* moduleVersion;
    const char* configPath;
    const char* manufacturer; // of the library, in CK_INFO
    const char* libraryDescription;
};

extern const edition_identity kEdition;

/// What the edition's IAS cards and their tokens are called. The PIN-entry program and the older module have no such
/// record.
struct edition_card_identity
{
    uint8_t appletId[10];
    const char* tokenLabel; // the serial number follows it
    const char* tokenModel;
    const char* containerNameTag; // starts the name of every new key container
};

extern const edition_card_identity kEditionCard;
