#include "tests/card/eid/eid_files.h"

#include "tests/card/eid/eid_status.h"

#include <algorithm>

using namespace eid_status;

namespace {

// A path is the name of a directory and that of a file. Behind it a command may have an access byte and two lengths.
constexpr size_t kNameSize = 8;
constexpr size_t kPathSize = 2 * kNameSize;
constexpr size_t kLengthSize = 3;
constexpr size_t kPathAndLengthsSize = kPathSize + 1 + 2 * kLengthSize;
constexpr size_t kLengthsSize = 3 * kLengthSize; // stored length, capacity, length before compression

constexpr uint8_t kReadableWithoutLogin = 0x01;
constexpr uint8_t kRemovable = 0x08;

// P1 and P2 of the create and delete commands.
constexpr uint16_t kNewDirectory = 0x0001;
constexpr uint16_t kNewFile = 0x0101;
constexpr uint16_t kResize = 0x0104;
constexpr uint16_t kResizeInPlace = 0x0108;
constexpr uint16_t kDeleteDirectory = 0x0002;
constexpr uint16_t kDeleteFile = 0x0102;

// The third byte of a length counts steps of this size.
constexpr size_t kLengthStep = 32767;

Bytes encodeLength(size_t length) { return twoBytes(length % kLengthStep) + Bytes{uint8_t(length / kLengthStep)}; }

size_t lengthAt(const Bytes& bytes, size_t offset)
{
    return twoBytesAt(bytes, offset) + bytes[offset + 2] * kLengthStep;
}

Bytes lengthsOf(const EidFiles::File& file)
{
    return encodeLength(file.stored.size()) + encodeLength(file.capacity) + encodeLength(file.plainLength);
}

Bytes toName(const std::string& text)
{
    Bytes name = bytesOf(text);
    name.resize(kNameSize);
    return name;
}

/// CRC-8 with the polynomial 1D, starting at C7.
uint8_t checksum(const Bytes& content)
{
    uint8_t sum = 0xC7;
    for (uint8_t byte : content) {
        sum ^= byte;
        for (int bit = 0; bit < 8; ++bit)
            sum = static_cast<uint8_t>(sum << 1 ^ (sum & 0x80 ? 0x1D : 0));
    }
    return sum;
}

} // namespace

EidFiles::EidFiles(size_t memory, const EidPins& pins) : m_memory(memory), m_pins(pins)
{
    m_directories[toName("bk_p11")];
    put("", "cardcf", Bytes(6));
    put("mscp", "cmapfile", {});
}

void EidFiles::put(const std::string& directory, const std::string& name, const Bytes& content)
{
    const Bytes stored = content.empty() ? content : content + Bytes{checksum(content)};
    File& file = m_directories[toName(directory)][toName(name)] = {kPublic, stored.size(), content.size(), stored};
    if (m_pins.isStrict() && name == "cmapfile")
        file.access &= ~kRemovable;
}

EidFiles::File* EidFiles::find(const std::string& directory, const std::string& name)
try {
    return &fileAt(toName(directory) + toName(name));
} catch (const CardRefusal&) {
    return nullptr;
}

EidFiles::Directory& EidFiles::directoryAt(const Bytes& path)
{
    const auto directory = m_directories.find(slice(path, 0, kNameSize));
    demand(directory != m_directories.end(), kNoDirectory);
    return directory->second;
}

EidFiles::File& EidFiles::fileAt(const Bytes& path)
{
    Directory& directory = directoryAt(path);
    const auto file = directory.find(slice(path, kNameSize, kNameSize));
    demand(file != directory.end(), kNoFile);
    return file->second;
}

void EidFiles::demandChangeRight() const { demand(m_pins.roles() != 0 || m_isRecycling, kNotAllowed); }

void EidFiles::demandReadRight(const File& file) const
{
    demand((file.access & kReadableWithoutLogin) || m_pins.roles() != 0, kNotAllowed);
}

CardAnswer EidFiles::create(const CardCommand& command)
{
    const Bytes& data = command.data;
    m_writing.reset();
    demand(data.size() == (command.p1p2() == kNewDirectory ? kNameSize + 1 : kPathAndLengthsSize), kWrongLength);
    switch (command.p1p2()) {
    case kNewDirectory:
        demandChangeRight();
        demand(m_directories.try_emplace(slice(data, 0, kNameSize)).second, kExists);
        return {};
    case kNewFile:
        demandChangeRight();
        demand(directoryAt(data).try_emplace(slice(data, kNameSize, kNameSize), File{data[kPathSize], 0, 0, {}}).second,
               kExists);
        fileAt(data).plainLength = lengthAt(data, kPathSize + 1 + kLengthSize);
        return {};
    case kResize:
    case kResizeInPlace:
        resize(data, command.p1p2() == kResizeInPlace);
        return {};
    default:
        throw CardRefusal(kWrongParameters);
    }
}

/// The old content is gone afterwards.
void EidFiles::resize(const Bytes& data, bool keepsCapacity)
{
    File& file = fileAt(data);
    if (&file != find("", "cardcf") || m_pins.isStrict())
        demandChangeRight();
    const size_t length = lengthAt(data, kPathSize + 1);
    demand(length <= file.capacity + (keepsCapacity ? 0 : freeBytes()), kNoRoom);
    file = {file.access, keepsCapacity ? file.capacity : length, lengthAt(data, kPathSize + 1 + kLengthSize),
            Bytes(length)};
    m_writing = {slice(data, 0, kPathSize), 0};
}

CardAnswer EidFiles::write(const CardCommand& command)
{
    demand(command.p1 <= 1 && command.p2 == 0, kWrongParameters);
    demand(m_writing.has_value(), kNotAllowed);
    Writing writing = *std::exchange(m_writing, std::nullopt);
    Bytes& stored = fileAt(writing.path).stored;
    demand(writing.offset + command.data.size() <= stored.size(), kNoRoom);
    std::copy(command.data.begin(), command.data.end(), stored.begin() + writing.offset);
    writing.offset += command.data.size();

    const bool isLast = command.p1 == 1;
    if (!isLast) {
        m_writing = writing;
        return {};
    }
    demand(writing.offset == stored.size(), kNoRoom);
    return Bytes{0x01};
}

CardAnswer EidFiles::read(const CardCommand& command)
{
    demand(command.p1p2() == 0, kWrongParameters);
    demand(command.data.size() == kPathSize, kWrongLength);
    const File& file = fileAt(command.data);
    demandReadRight(file);
    return lengthsOf(file) + file.stored;
}

CardAnswer EidFiles::remove(const CardCommand& command)
{
    const Bytes& data = command.data;
    m_writing.reset();
    const bool isFile = command.p1p2() == kDeleteFile;
    demand(isFile || command.p1p2() == kDeleteDirectory, kWrongParameters);
    demand(data.size() == (isFile ? kPathSize : kNameSize), kWrongLength);
    demandChangeRight();
    if (isFile) {
        demand(fileAt(data).access & kRemovable, kNotAllowed);
        demand(directoryAt(data).erase(tail(data, kNameSize)) == 1, kNoFile);
    } else {
        demand(data != toName(""), kNotAllowed);
        demand(directoryAt(data).empty(), kNotEmpty);
        m_directories.erase(data);
    }
    return {};
}

CardAnswer EidFiles::describe(const CardCommand& command)
{
    const bool isFile = command.p1 == 1;
    demand(command.p1 <= 1 && command.p2 == 0, kWrongParameters);
    demand(command.data.size() == (isFile ? kPathSize : kNameSize + 1), kWrongLength);
    if (isFile) {
        const File& file = fileAt(command.data);
        if (!m_isRecycling) // then the host looks at the access byte of each file before it deletes it
            demandReadRight(file);
        return lengthsOf(file) + Bytes{file.access};
    }
    Bytes names;
    for (const auto& [name, file] : directoryAt(command.data))
        names += name;
    return names;
}

size_t EidFiles::freeBytes() const
{
    size_t used = 0;
    for (const auto& [directoryName, directory] : m_directories)
        for (const auto& [name, file] : directory)
            used += file.capacity;
    return m_memory - std::min(used, m_memory);
}

Bytes EidFiles::freeMemory() const { return encodeLength(freeBytes()); }

void EidFiles::forget()
{
    m_writing.reset();
    m_isRecycling = false;
}

Bytes EidFiles::save(const File& file) { return lengthsOf(file) + Bytes{file.access} + file.stored; }

bool EidFiles::load(const Bytes& name, const Bytes& saved)
{
    if (name.size() == kNameSize) {
        m_directories[name];
        return saved.empty();
    }
    if (name.size() != kPathSize || saved.size() <= kLengthsSize)
        return false;
    const File file{saved[kLengthsSize], lengthAt(saved, kLengthSize), lengthAt(saved, 2 * kLengthSize),
                    tail(saved, kLengthsSize + 1)};
    m_directories[slice(name, 0, kNameSize)][tail(name, kNameSize)] = file;
    return lengthAt(saved, 0) == file.stored.size() && file.stored.size() <= file.capacity;
}
