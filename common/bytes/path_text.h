/// Texts as the platform's own calls would convert them, and file names.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

/// Bytes needed or written, with the terminating NUL; 0 on failure. A destination size of 0 asks for the size.
int WideToUtf8(unsigned codePage, unsigned long flags, const uint16_t* source, int count, char* destination, int size,
               const char* unused1 = nullptr, int* unused2 = nullptr);

/// A query gives the bytes with the terminator, a conversion the bytes without it; 0 on failure.
int Utf8ToWide(unsigned codePage, unsigned long flags, const char* source, int length, uint16_t* destination, int size);

/// The base name, inside the given path; null for null, as below.
const char* GetFileName(const char* path);
/// What follows the last full stop; the whole text when there is none.
const char* GetFileExtension(const char* path);

/// Fits a path into `size` bytes with "..." in the place of what is left out.
bool ShortenPath(char* destination, const char* source, uint32_t size, unsigned long unused = 0);

/// Replaces "~" and variables as a shell does, but takes no commands, arithmetic, lengths, assignments or error
/// messages. The path stays as it is unless that gives one word of at most so many characters.
std::string ExpandPath(const std::string& path, size_t longest);

bool FileExists(const char* path);
/// Whether the file exists; `granted` tells whether all wanted rights are there.
bool CheckFileAccess(const char* path, bool read, bool write, bool execute, bool* granted);

/// True when one of the patterns occurs in the name, whatever the case of ASCII letters.
bool ContainsAnyNoCase(const char* name, const char* const* patterns, int count);
char* ToLowerAscii(char* text);
