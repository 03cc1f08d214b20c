/// The name of a file as the card's list has it, and what the name says about the content.
#pragma once

#include "md/card_file_names.h"

/// Copies a name in lower case and fills the field with zeros. Null gives the empty name of the root. Throws
/// kScardInvalidParameter for an empty or too long name, and for characters that file names can't have.
void CheckName(const char* name, card_file_name& field);

/// Of checked names.
bool IsCompressedFile(const char* directory, const char* file);

/// Checked names. The functions that make one throw like CheckName, also for a missing name.
struct md_file_path
{
    card_file_name directory = {};
    card_file_name file = {}; // empty where a directory is meant

    static md_file_path OfDirectory(const char* name);
    static md_file_path OfFile(const char* directory, const char* file);

    bool IsInRoot() const { return directory[0] == 0; }
    bool IsCompressed() const { return IsCompressedFile(directory, file); }
    /// Data objects may hold the user's secrets.
    bool IsSecret() const;
};

/// A name for the log, where it may be missing.
constexpr const char* OrNull(const char* name) { return name != nullptr ? name : "(null)"; }
