/// Reads, writes, creates, deletes and lists whole files. Compression and checksum are the library's affair.
#pragma once

#include "base/cardlib/files/file_names.h"
#include "base/cardlib/transport/card_buffer.h"

#include <cstring>

// SCARD_E_DIR_NOT_FOUND, SCARD_E_FILE_NOT_FOUND, kErrorFileExists
// SCARD_W_SECURITY_VIOLATION   the card wants a login
// SCARD_E_WRITE_TOO_MANY       the card is full
// SCARD_E_UNEXPECTED           a damaged file, or a senseless answer
// SCARD_E_NO_ACCESS            the library protects the device certificate and its record in the container map
//
// Once BKMD_HasDeviceCertificate has found one, that certificate appears as a file of "mscp" that can only be read.

struct BKMD_FILE_INFO
{
    uint64_t storedLength;
    uint64_t uncompressedLength;
    uint64_t capacity;
    uint8_t access;
};

/// The buffer is empty after a failure. Of a file whose BKMD_RewriteFile was interrupted it gets the old content.
[[nodiscard]] BKMD_RESULT BKMD_ReadFile(BKMD_CARD_DATA& card, const char* directory, const char* file,
                                        CCardBuffer* data);
/// For the result of the BKMD_ReadFile just made: the card delivered the file, but its content is bad.
bool BKMD_IsFileDamaged(const BKMD_CARD_DATA& card, BKMD_RESULT result);

/// Replaces the content of a file that exists. A failure on the way leaves it damaged, until it is written again.
[[nodiscard]] BKMD_RESULT BKMD_WriteFile(BKMD_CARD_DATA& card, const char* directory, const char* file,
                                         const void* data, size_t length);

/// The same for content that must not be lost: a card that is pulled meanwhile has the old or the new one. `previous`
/// is the old content, as it was read; after any other failure the file has it again. Without room for two copies it is
/// BKMD_WriteFile.
[[nodiscard]] BKMD_RESULT BKMD_RewriteFile(BKMD_CARD_DATA& card, const char* directory, const char* file,
                                           const void* data, size_t length, const CCardBuffer& previous);

/// Without data the file stays empty. When the data can't be written, the new file is deleted again.
[[nodiscard]] BKMD_RESULT BKMD_CreateFile(BKMD_CARD_DATA& card, const char* directory, const char* file,
                                          const void* data, size_t length, uint8_t access);

/// Also deletes the file of the same name in the vendor directory, when there is one.
[[nodiscard]] BKMD_RESULT BKMD_DeleteFile(BKMD_CARD_DATA& card, const char* directory, const char* file);

[[nodiscard]] BKMD_RESULT BKMD_ReadFileInfo(BKMD_CARD_DATA& card, const char* directory, const char* file,
                                            BKMD_FILE_INFO& info);

/// Names that each end with a zero, and one more zero behind them; CFileNames walks them. An empty directory is
/// SCARD_E_FILE_NOT_FOUND. The flag goes to the card as it is.
[[nodiscard]] BKMD_RESULT BKMD_EnumFiles(BKMD_CARD_DATA& card, const char* directory, CCardBuffer* list, bool listFlag);

/// The same, but an empty directory is a success with an empty buffer.
[[nodiscard]] BKMD_RESULT BKMD_EnumFilesEx(BKMD_CARD_DATA& card, const char* directory, CCardBuffer* list,
                                           bool listFlag);

/// The names of a listing: `for (const char* name : CFileNames(list))`.
class CFileNames
{
public:
    struct iterator
    {
        const char* name;

        const char* operator*() const { return name; }
        void operator++() { name += strlen(name) + 1; }
        bool operator!=(const iterator& other) const { return name != other.name; }
    };

    explicit CFileNames(const CCardBuffer& list)
        : m_first(reinterpret_cast<const char*>(list.GetData())), m_length(list.IsEmpty() ? 0 : list.GetLength() - 1)
    {}

    iterator begin() const { return {m_first}; }
    iterator end() const { return {m_first + m_length}; }

private:
    const char* m_first;
    size_t m_length;
};

namespace cardlib {

/// BKMD_WriteFile. With `inPlace` the file keeps its memory on the card, when that is large enough.
[[nodiscard]] BKMD_RESULT WriteUnlessProtected(BKMD_CARD_DATA& card, const char* directory, const char* file,
                                               const void* data, size_t length, bool inPlace);

/// For a file that need not be there: its absence, and that of its directory, are a success.
constexpr BKMD_RESULT IgnoreAbsence(BKMD_RESULT result)
{
    return result == SCARD_E_FILE_NOT_FOUND || result == SCARD_E_DIR_NOT_FOUND ? 0 : result;
}

} // namespace cardlib
