/// What a module asks about the process it was loaded into.
#pragma once

#include <cstddef>
#include <cstdint>

/// The running program's file, whole or its base name only; false when it doesn't fit with its NUL.
bool GetExecutablePath(bool fullPath, char* destination, size_t size);
bool IsServiceProcess();
uint64_t GetProcessId();
uint64_t GetThreadId();
/// A set-user-id program, for example: its environment comes from somebody with fewer rights.
bool HasRaisedRights();
/// Whether what such a program starts gets the raised rights, too: not once it has become its user again.
bool PassesRaisedRightsOn();
