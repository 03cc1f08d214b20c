/// The applet's commands for files, without the rules that protect the device certificate.
#pragma once

#include "base/cardlib/files/card_files.h"
#include "base/cardlib/transport/applet_command.h"

namespace cardlib {

constexpr uint8_t kInsCreate = 0xA0;
constexpr uint8_t kInsDelete = 0xA8;

// P1 of these commands.
constexpr uint8_t kOfDirectory = 0x00;
constexpr uint8_t kOfFile = 0x01;

// P2 of these commands.
constexpr uint8_t kCreateNew = 0x01;
constexpr uint8_t kDeleteExisting = 0x02;

inline CByteRun AsRun(const CNameField& name) { return {name.GetText(), kNameFieldLength}; }

/// Sends the command and checks its answer, of any length, with the table of the file commands.
[[nodiscard]] BKMD_RESULT RunFileCommand(BKMD_CARD_DATA& card, const command_header& header, command_data data,
                                         unsigned manner = kPlain);

/// It stores nothing yet.
[[nodiscard]] BKMD_RESULT CreateEmptyFile(BKMD_CARD_DATA& card, const file_path& path, uint8_t access,
                                          uint64_t uncompressedLength);
[[nodiscard]] BKMD_RESULT DeleteOneFile(BKMD_CARD_DATA& card, const file_path& path);
[[nodiscard]] BKMD_RESULT GetFileInfo(BKMD_CARD_DATA& card, const file_path& path, BKMD_FILE_INFO& info);

/// The buffer is empty before, and holds no meaning after a failure.
[[nodiscard]] BKMD_RESULT ReadWholeFile(BKMD_CARD_DATA& card, const file_path& path, CCardBuffer& data);

/// With `inPlace` the file keeps its memory on the card, when that is large enough.
[[nodiscard]] BKMD_RESULT WriteWholeFile(BKMD_CARD_DATA& card, const file_path& path, const uint8_t* data,
                                         size_t length, bool inPlace);

/// Appends each name and a zero behind it.
[[nodiscard]] BKMD_RESULT ListDirectory(BKMD_CARD_DATA& card, const CNameField& directory, bool listFlag,
                                        CCardBuffer& names);

} // namespace cardlib
