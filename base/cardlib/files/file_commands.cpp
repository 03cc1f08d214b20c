#include "base/cardlib/files/file_commands.h"

#include "base/cardlib/applet/applet_info.h"
#include "base/cardlib/files/stored_file_format.h"
#include "base/cardlib/transport/size_code.h"

#include <algorithm>

namespace cardlib {
namespace {

constexpr uint8_t kInsWriteBlock = 0xA2;
constexpr uint8_t kInsRead = 0xA4;
constexpr uint8_t kInsDescribe = 0xAA;

// P2 of the create command for a file that exists. Both drop its content and open it for writing.
constexpr uint8_t kResize = 0x04;
constexpr uint8_t kResizeInPlace = 0x08;

constexpr uint8_t kLastBlock = 0x01;
constexpr uint8_t kFileComplete = 0x01;

constexpr size_t kWriteBlockLength = 255;
constexpr size_t kReadBlockLength = 256;
constexpr size_t kMostBlocks = 511;
constexpr size_t kMostListAnswers = 15;

constexpr size_t kFileLengthsLength = 3 * kSizeCodeLength;

BKMD_FILE_INFO DecodeLengths(const uint8_t* codes)
{
    BKMD_FILE_INFO info{};
    info.storedLength = BKMD_DecodeSize(codes);
    info.capacity = BKMD_DecodeSize(codes + kSizeCodeLength);
    info.uncompressedLength = BKMD_DecodeSize(codes + 2 * kSizeCodeLength);
    return info;
}

BKMD_RESULT SetLengths(BKMD_CARD_DATA& card, uint8_t action, const file_path& path, uint8_t access,
                       uint64_t storedLength, uint64_t uncompressedLength)
{
    uint8_t codes[2 * kSizeCodeLength];
    if (BKMD_EncodeSize(codes, storedLength) != 0 || BKMD_EncodeSize(codes + kSizeCodeLength, uncompressedLength) != 0)
        return SCARD_E_WRITE_TOO_MANY;
    return RunFileCommand(card, {kInsCreate, kOfFile, action},
                          {AsRun(path.directory), AsRun(path.file), {&access, 1}, {codes, sizeof codes}});
}

BKMD_RESULT Resize(BKMD_CARD_DATA& card, const file_path& path, uint64_t storedLength, uint64_t uncompressedLength,
                   bool inPlace)
{
    BKMD_FILE_INFO info{};
    if (inPlace && GetFileInfo(card, path, info) == 0 && info.capacity >= storedLength &&
        SetLengths(card, kResizeInPlace, path, 0, storedLength, uncompressedLength) == 0)
        return 0;
    return SetLengths(card, kResize, path, 0, storedLength, uncompressedLength);
}

BKMD_RESULT WriteBlocks(BKMD_CARD_DATA& card, const CCardBuffer& stored)
{
    for (const uint8_t* next = stored.begin(); next != stored.end();) {
        const CByteRun block{next, std::min<size_t>(kWriteBlockLength, stored.end() - next)};
        next += block.size;
        const bool last = next == stored.end();
        if (BKMD_RESULT result = Send(card, {kInsWriteBlock, last ? kLastBlock : 0u, 0x00}, {block}, kWithLe))
            return result;
        if (BKMD_RESULT result = BKMD_CheckFileStatus(card, last ? WithStatusWord(1) : kNoData))
            return result;
    }
    return card.transport.response[0] == kFileComplete ? 0 : SCARD_E_UNEXPECTED;
}

/// The first part stands in the response area, behind the lengths.
BKMD_RESULT ReadBlocks(BKMD_CARD_DATA& card, size_t storedLength, CCardBuffer& stored)
{
    const BKMD_TRANSPORT& transport = card.transport;
    const size_t firstLength = transport.GetDataLength() - kFileLengthsLength;
    if (firstLength > storedLength || storedLength - firstLength > kMostBlocks * kReadBlockLength)
        return SCARD_E_UNEXPECTED;
    if (BKMD_RESULT result = stored.Reserve(card, storedLength))
        return result;
    BKMD_RESULT result = stored.Append(card, transport.response + kFileLengthsLength, firstLength);

    while (result == 0 && stored.GetLength() < storedLength) {
        const size_t wanted = std::min(kReadBlockLength, storedLength - stored.GetLength());
        result = SendGetResponse(card, wanted);
        if (result == 0)
            result = BKMD_CheckReadStatus(card, kAnyLength);
        if (result == 0)
            result = transport.GetDataLength() == wanted ? stored.Append(card, transport.response, wanted)
                                                         : SCARD_E_UNEXPECTED;
    }
    return result;
}

/// As the card has it, and what the card tells of it. An empty file has no blocks.
BKMD_RESULT ReadStoredFile(BKMD_CARD_DATA& card, const file_path& path, BKMD_FILE_INFO& info, CCardBuffer& stored)
{
    if (BKMD_RESULT result = Send(card, {kInsRead, 0x00, 0x00}, {AsRun(path.directory), AsRun(path.file)}, kWithLe))
        return result;
    if (BKMD_RESULT result = BKMD_CheckReadStatus(card, WithStatusWord(kFileLengthsLength)))
        return result;
    info = DecodeLengths(card.transport.response);
    return info.storedLength == 0 || info.uncompressedLength == 0 ? 0 : ReadBlocks(card, info.storedLength, stored);
}

/// A long answer comes in parts, and the card forgets it when the answer to one of the later ones gets lost. Then it is
/// asked for the whole once more.
template <typename Ask>
BKMD_RESULT AskForParts(const BKMD_CARD_DATA& card, CCardBuffer& answer, const Ask& ask)
{
    const size_t start = answer.GetLength();
    const BKMD_RESULT result = ask();
    if (result != SCARD_E_NOT_TRANSACTED || card.transport.command[1] != kInsGetResponse)
        return result;
    answer.Truncate(start);
    return ask();
}

BKMD_RESULT AppendListedNames(BKMD_CARD_DATA& card, CCardBuffer& names)
{
    const size_t length = card.transport.GetDataLength();
    if (length % kNameFieldLength != 0)
        return SCARD_E_UNEXPECTED;
    for (size_t offset = 0; offset < length; offset += kNameFieldLength) {
        const CNameField name(reinterpret_cast<const char*>(card.transport.response + offset));
        if (BKMD_RESULT result = names.Append(card, name.GetText(), strlen(name.GetText()) + 1, length))
            return result;
    }
    return 0;
}

BKMD_RESULT ReadNames(BKMD_CARD_DATA& card, const CNameField& directory, bool listFlag, CCardBuffer& names)
{
    const uint8_t flag = listFlag ? 1 : 0;
    BKMD_RESULT result = Send(card, {kInsDescribe, kOfDirectory, 0x00}, {AsRun(directory), {&flag, 1}}, kWithLe);
    for (size_t answers = 0; result == 0 && answers < kMostListAnswers; ++answers) {
        result = BKMD_CheckReadStatus(card, kAnyLength);
        if (result == 0)
            result = AppendListedNames(card, names);
        if (result != 0 || card.transport.sw1 != kSw1MoreData)
            return result;
        result = SendGetResponse(card, card.transport.sw2);
    }
    return result != 0 ? result : SCARD_E_UNEXPECTED;
}

} // namespace

BKMD_RESULT RunFileCommand(BKMD_CARD_DATA& card, const command_header& header, command_data data, unsigned manner)
{
    if (BKMD_RESULT result = Send(card, header, data, manner))
        return result;
    return BKMD_CheckFileStatus(card, kAnyLength);
}

BKMD_RESULT CreateEmptyFile(BKMD_CARD_DATA& card, const file_path& path, uint8_t access, uint64_t uncompressedLength)
{
    return SetLengths(card, kCreateNew, path, access, 0, uncompressedLength);
}

BKMD_RESULT DeleteOneFile(BKMD_CARD_DATA& card, const file_path& path)
{
    return RunFileCommand(card, {kInsDelete, kOfFile, kDeleteExisting}, {AsRun(path.directory), AsRun(path.file)});
}

BKMD_RESULT GetFileInfo(BKMD_CARD_DATA& card, const file_path& path, BKMD_FILE_INFO& info)
{
    if (BKMD_RESULT result =
            RunFileCommand(card, {kInsDescribe, kOfFile, 0x00}, {AsRun(path.directory), AsRun(path.file)}, kWithLe))
        return result;
    if (card.transport.GetDataLength() != kFileLengthsLength + 1)
        return SCARD_E_UNEXPECTED;
    info = DecodeLengths(card.transport.response);
    info.access = card.transport.response[kFileLengthsLength];
    return 0;
}

BKMD_RESULT ReadWholeFile(BKMD_CARD_DATA& card, const file_path& path, CCardBuffer& data)
{
    BKMD_FILE_INFO info{};
    if (BKMD_RESULT result = AskForParts(card, data, [&] { return ReadStoredFile(card, path, info, data); }))
        return result;
    if (info.storedLength == 0 || info.uncompressedLength == 0)
        return 0;
    return UnpackFile(card, BKMD_IsCompressedFile(path.directory.GetText(), path.file.GetText()),
                      info.uncompressedLength, data);
}

BKMD_RESULT WriteWholeFile(BKMD_CARD_DATA& card, const file_path& path, const uint8_t* data, size_t length,
                           bool inPlace)
{
    if (length == 0) {
        // An old applet stores the checksum of no data.
        bool old = false;
        if (BKMD_RESULT result = IsOldApplet(card, old))
            return result;
        if (!old)
            return SetLengths(card, kResizeInPlace, path, 0, 0, 0);
    }
    if (length > kLargestCodedSize)
        return SCARD_E_WRITE_TOO_MANY;

    CCardBuffer stored;
    if (BKMD_RESULT result =
            PackFile(card, BKMD_IsCompressedFile(path.directory.GetText(), path.file.GetText()), data, length, stored))
        return result;
    // Before the resizing, which destroys the old content.
    if (stored.GetLength() > kMostBlocks * kWriteBlockLength)
        return stored.GetLength() > kLargestCodedSize ? SCARD_E_WRITE_TOO_MANY : SCARD_E_UNEXPECTED;
    if (BKMD_RESULT result = Resize(card, path, stored.GetLength(), length, inPlace))
        return result;
    return WriteBlocks(card, stored);
}

BKMD_RESULT ListDirectory(BKMD_CARD_DATA& card, const CNameField& directory, bool listFlag, CCardBuffer& names)
{
    return AskForParts(card, names, [&] { return ReadNames(card, directory, listFlag, names); });
}

} // namespace cardlib
