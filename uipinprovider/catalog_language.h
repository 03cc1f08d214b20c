/// In which of the program's languages a dialog speaks.
#pragma once

/// The catalogue for what the card module asks for, "CZ" or "de" for example; English for all that has none.
const char* GetRequestedCatalog(const char* language);
/// The catalogue for the system's language, by its canonical name: "sk_SK".
const char* GetSystemCatalog(const char* canonicalName);
