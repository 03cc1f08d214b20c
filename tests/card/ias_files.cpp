/*
 * Keeps the card's files in one sorted map and carries out the commands that select, create,
 * delete, read and update them. A key is a pair of directory and file number; a directory has an
 * entry of its own under kDirectoryItself, the highest number, so it sorts behind its files.
 * SELECT sets m_current, on which the other commands act, and it must always name an existing
 * entry. Commands from the host ask permits first, while addDirectory, addFile and overwrite serve
 * the card itself and skip the rules.
 */
#include "tests/card/ias_files.h"

#include "common/tlv/ber_codec.h"
#include "tests/card/card_tlv.h"

#include <algorithm>

namespace {

// Charged for each entry in addition to its content, so an empty file or a directory also takes 32
// bytes of the capacity.
constexpr size_t kFileOverhead = 32;

// Access-mode bits; 40 stands for deleting the object itself in both.
constexpr uint8_t kDelete = 0x40;
constexpr uint8_t kCreateDirectory = 0x04;
constexpr uint8_t kCreateFile = 0x02;
// The same bit as kCreateFile: its meaning depends on whether the rules belong to a directory or
// to a file.
constexpr uint8_t kUpdate = 0x02;
constexpr uint8_t kRead = 0x01;

constexpr uint8_t kDirectoryDescriptor = 0x38;
constexpr uint8_t kFileDescriptor = 0x01;
constexpr uint8_t kActivated = 0x05;

constexpr uint8_t kWithParameters = 0x04; // P2 of SELECT
constexpr uint8_t kWithoutAnswer = 0x0C;

// High byte first: 3F 00 gives 0x3F00. The caller must have made sure that both bytes are there.
uint16_t toId(const Bytes& bytes, size_t offset = 0)
{
    return static_cast<uint16_t>(bytes[offset] << 8 | bytes[offset + 1]);
}

// Without rules the element is left out, and permits then refuses every access.
Bytes ruleElement(const Bytes& rules) { return rules.empty() ? Bytes{} : element("8C", rules); }

/// The data of READ and UPDATE BINARY with odd instructions: an offset in object 54, contents in object 53.
constexpr uint8_t kLongRead = 0xB1;
constexpr uint8_t kLongUpdate = 0xD7;

// Even instructions carry the offset in P1 and P2, where the top bit must be clear: 01 20 is 288,
// and 7FFF is the limit. The odd ones reach FFFF through object 54.
size_t offsetOf(const CardCommand& command)
{
    if (command.ins != kLongRead && command.ins != kLongUpdate) {
        demand(command.p1 < 0x80, 0x6A86);
        return command.p1p2();
    }
    demand(command.p1p2() == 0, 0x6A86);
    const Bytes offset = valueAt(command.data, "54");
    demand(offset.size() == 2, 0x6A80);
    return toId(offset);
}

} // namespace

// The parameters are kept as they came, because SELECT returns them and save writes them. The
// number goes back through `id`, since a File doesn't hold its own key.
IasFiles::File IasFiles::File::parse(const Bytes& parameters, uint16_t& id)
{
    const Bytes descriptor = valueAt(parameters, "62/82");
    const Bytes identifier = valueAt(parameters, "62/83");
    const Bytes size = valueAt(parameters, "62/81");
    File file{parameters, valueAt(parameters, "62/8C"), valueAt(parameters, "62/84"), {}};

    // A size makes the difference: a directory has none, a file has one of two bytes and no name.
    const bool isDirectory = descriptor == Bytes{kDirectoryDescriptor} && size.empty();
    const bool isFile = descriptor == Bytes{kFileDescriptor} && size.size() == 2 && file.name.empty();
    // Comparing the whole input with its element 62 refuses anything that follows the template.
    demand(elementAt(parameters, "62") == parameters && identifier.size() == 2 && (isDirectory || isFile), 0x6A80);
    id = toId(identifier);
    // This number marks directory entries in the map, so no file or directory may bear it.
    demand(id != kDirectoryItself, 0x6A80);
    // A new file is filled with zeros; a size of 01 00 gives 256 of them.
    if (isFile)
        file.content.resize(toId(size));
    return file;
}

IasFiles::Id IasFiles::resolve(const CardCommand& command) const
{
    const Bytes& data = command.data;
    if (command.p1 == 0x04) { // by name, wherever it is
        // Files without a name have an empty one, so empty data must find nothing rather than the
        // first of them.
        for (const auto& [id, file] : m_files)
            if (!data.empty() && file.name == data)
                return id;
        throw CardRefusal(0x6A82);
    }

    const bool isPath = command.p1 == 0x08;
    demand(isPath ? !data.empty() && data.size() % 2 == 0 : data.size() == 2, 0x6700);
    // A path starts at the master file and needn't name it: 02 02 00 04 leads to directory 0202
    // and then to file 0004 in it. Other selections start in the current directory, whether a file
    // in it is selected or not.
    Id id{isPath ? kMasterFile : m_current.first, kDirectoryItself};
    for (size_t offset = 0; offset < data.size(); offset += 2) {
        const uint16_t part = toId(data, offset);
        const Id file{id.first, part};
        const Id directory{part, kDirectoryItself};
        // Once a file is reached, the path can't go on.
        demand(id.second == kDirectoryItself, 0x6A82);
        // A file wins over a directory of the same number. Directories are found from the master
        // file; from elsewhere only the master file itself can be, and not by a path. P1 02 finds
        // files only.
        if (m_files.count(file))
            id = file;
        else if (command.p1 != 0x02 && m_files.count(directory) &&
                 (id.first == kMasterFile || (!isPath && part == kMasterFile)))
            id = directory;
        else
            throw CardRefusal(0x6A82);
    }
    return id;
}

CardAnswer IasFiles::select(const CardCommand& command)
{
    demand(command.p2 == kWithParameters || command.p2 == kWithoutAnswer, 0x6A86);
    demand(command.p1 == 0x00 || command.p1 == 0x02 || command.p1 == 0x04 || command.p1 == 0x08, 0x6A86);
    // resolve throws before the assignment, so a failed selection keeps the old one.
    m_current = resolve(command);
    return command.p2 == kWithParameters ? m_files.at(m_current).parameters : Bytes{};
}

bool IasFiles::permits(const File& file, uint8_t mode) const
{
    if (file.rules.empty() || !(file.rules[0] & mode))
        return false;
    size_t position = 1; // the conditions stand in the order of the bits, the highest first
    // Each higher bit that is set moves the condition by one. With rules 43 3D 3D 00, updating
    // (02) has 40 above it and uses byte 2, 3D; reading (01) has two above it and uses byte 3, 00.
    for (int bit = 0x80; bit > mode; bit >>= 1)
        position += (file.rules[0] & bit) != 0;
    // Rules too short to hold the condition refuse the access.
    return position < file.rules.size() && m_access.permits(file.rules[position]);
}

size_t IasFiles::freeBytes() const
{
    size_t used = 0;
    for (const auto& [id, file] : m_files)
        used += file.content.size() + kFileOverhead;
    // Files that the card adds itself aren't checked against the capacity; the minimum keeps the
    // unsigned difference from wrapping round.
    return m_capacity - std::min(used, m_capacity);
}

CardAnswer IasFiles::create(const CardCommand& command)
{
    demand(command.p1p2() == 0, 0x6A86);
    uint16_t id = 0;
    File file = File::parse(command.data, id);
    const uint16_t directory = m_current.first;
    const bool isDirectory = valueAt(command.data, "62/81").empty();
    const uint8_t mode = isDirectory ? kCreateDirectory : kCreateFile;
    // Directories lie in the master file only.
    demand(permits(m_files.at({directory, kDirectoryItself}), mode) && (!isDirectory || directory == kMasterFile),
           0x6982);

    const bool nameInUse = std::any_of(m_files.begin(), m_files.end(), [&](const auto& known) {
        return !file.name.empty() && known.second.name == file.name;
    });
    // A number is also taken if any directory bears it, since resolve tells files and directories
    // apart only by looking for both.
    const bool idInUse = m_files.count({directory, id}) > 0 || m_files.count({id, kDirectoryItself}) > 0;
    demand(!nameInUse && !idInUse, 0x6A89);
    demand(file.content.size() + kFileOverhead <= freeBytes(), 0x6A84);

    // The new file or directory becomes the selected one, so the host can write to it at once.
    m_current = isDirectory ? Id{id, kDirectoryItself} : Id{directory, id};
    m_files[m_current] = std::move(file);
    return {};
}

CardAnswer IasFiles::erase(const CardCommand& command)
{
    demand(command.p1p2() == 0, 0x6A86);
    demand(m_current != Id{kMasterFile, kDirectoryItself}, 0x6985);
    demand(permits(m_files.at(m_current), kDelete), 0x6982);
    if (isDirectory()) {
        // Removes the files from number 0 up to and including the directory's own entry, which is
        // the last. Only the directory's rules have been asked, not those of the files in it.
        m_files.erase(m_files.lower_bound({m_current.first, 0}), m_files.upper_bound(m_current));
        selectMaster();
    } else {
        m_files.erase(m_current);
        // The selection falls back to the directory, because the selected entry no longer exists.
        m_current.second = kDirectoryItself;
    }
    return {};
}

IasFiles::File& IasFiles::currentFile()
{
    demand(!isDirectory(), 0x6986);
    return m_files.at(m_current);
}

CardAnswer IasFiles::read(const CardCommand& command)
{
    const File& file = currentFile();
    const size_t offset = offsetOf(command);
    demand(permits(file, kRead), 0x6982);
    // An offset at the very end is refused too, so an empty file can't be read at all.
    demand(offset < file.content.size(), 0x6B00);

    const size_t asked = command.le.value_or(256);
    const size_t length = std::min(asked, file.content.size() - offset);
    CardAnswer answer(slice(file.content, offset, length));
    if (command.ins == kLongRead)
        answer.data = element("53", answer.data);
    // Of a file with 100 bytes, a host that asks for 200 gets 100 and the warning 6282.
    if (length < asked && asked < 256) // 256 asks for all there is
        answer.status = 0x6282;
    return answer;
}

CardAnswer IasFiles::update(const CardCommand& command)
{
    File& file = currentFile();
    const size_t offset = offsetOf(command);
    const Bytes content = command.ins == kLongUpdate ? valueAt(command.data, "53") : command.data;
    demand(permits(file, kUpdate), 0x6982);
    demand(!content.empty(), command.ins == kLongUpdate ? 0x6A80 : 0x6700);
    demand(offset < file.content.size(), 0x6B00);
    // An update never enlarges a file: three bytes at offset 30 of a file of 32 are refused, and
    // nothing is written.
    demand(offset + content.size() <= file.content.size(), 0x6A84);
    std::copy(content.begin(), content.end(), file.content.begin() + offset);
    return {};
}

void IasFiles::addDirectory(uint16_t id, const Bytes& rules, const std::string& name)
{
    Bytes field = bytesOf(name);
    // Names are filled with zeros to eight bytes, and SELECT must send all eight to match.
    field.resize(name.empty() ? 0 : 8);
    const Bytes parameters = element("62", element("82", {kDirectoryDescriptor}) + element("83", twoBytes(id)) +
                                               ruleElement(rules) + (name.empty() ? Bytes{} : element("84", field)));
    m_files[{id, kDirectoryItself}] = {parameters, rules, field, {}};
}

void IasFiles::addFile(const Id& id, const Bytes& rules, const Bytes& content)
{
    const Bytes parameters =
        element("62", element("82", {kFileDescriptor}) + element("83", twoBytes(id.second)) + ruleElement(rules) +
                          element("81", twoBytes(content.size())) + element("8A", {kActivated}));
    m_files[id] = {parameters, rules, {}, content};
}

// Does nothing if the file is missing or the length differs, since the size in the parameters
// would no longer be true.
void IasFiles::overwrite(const Id& id, const Bytes& content)
{
    if (const auto file = m_files.find(id); file != m_files.end() && file->second.content.size() == content.size())
        file->second.content = content;
}

bool IasFiles::load(std::map<Id, File>& files, const Bytes& id, const Bytes& saved)
{
    CBerElement parameters;
    // Only the length of the first element is needed, to divide the parameters from the content
    // behind them.
    if (!ReadBerElement(saved.data(), saved.size(), &parameters))
        return false;
    try {
        uint16_t named = 0;
        File file = File::parse(slice(saved, 0, parameters.size), named);
        const Bytes content = slice(saved, parameters.size, saved.size() - parameters.size);
        const Id place{toId(id), toId(id, 2)};
        // The content must have the length that the parameters state, none for a directory. The
        // number in them must match the name: the first half for a directory, as in 0202.FFFF, the
        // second for a file.
        if (file.content.size() != content.size() ||
            named != (place.second == kDirectoryItself ? place.first : place.second))
            return false;
        file.content = content;
        files[place] = std::move(file);
        return true;
    } catch (const CardRefusal&) {
        // Parameters that CREATE would refuse as malformed make the saved text invalid in the same
        // way.
        return false;
    }
}
