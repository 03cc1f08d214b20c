/// What a new IAS card holds, and how its lasting state is written and read.
#include "common/bytes/hex_text.h"
#include "tests/card/card_state.h"
#include "tests/card/ias_card.h"

#include <algorithm>
#include <stdexcept>

namespace {

// Access rules: for each bit of the first byte a condition, the highest first.
const Bytes kMasterRules{0x06, 0x3D, 0x3D};    // create directories and files
const Bytes kDirectoryRules{0x42, 0x3D, 0x3D}; // delete, create files
// 01 has only the bit for reading, and 00 is its condition. Updating and deleting are refused
// because their bits are missing.
const Bytes kReadOnly{0x01, 0x00};
// 43 is 40, 02 and 01: the condition holds for deleting and for updating, while the last byte, 00,
// is for reading.
Bytes writable(uint8_t condition) { return {0x43, condition, condition, 0x00}; }
constexpr uint8_t kAnybodyVerified = 0x3D;
constexpr uint8_t kAdministratorsKey = 0x26;

constexpr uint16_t kMscp = 0x0202;
constexpr uint16_t kBkP11 = 0x0203;

// The rows are written to file 0006 in this order. A row with kDirectoryItself stands for the
// directory, not for a file in it.
constexpr struct
{
    uint16_t directory;
    uint16_t file;
    const char* name;
    bool onlyLx = false;
} kListedFiles[] = {
    {kMasterFile, kDirectoryItself, ""}, {kMscp, kDirectoryItself, "mscp"}, {kBkP11, kDirectoryItself, "bk_p11"},
    {kMasterFile, 0x0001, "cardid"},     {kMasterFile, 0x0002, "cardcf"},   {kMasterFile, 0x0003, "cardapps"},
    {kMscp, 0x0004, "cmapfile"},         {kMasterFile, 0x0005, ""},         {kMasterFile, 0x0008, ""},
    {kMasterFile, 0x0009, ""},           {kMasterFile, 0x0132, ""},         {kMasterFile, 0x0006, ""},
    {kMasterFile, 0x0007, ""},           {kMasterFile, 0x0010, ""},         {kMasterFile, 0x0011, "pincf", true},
};

// Four bytes of header, the last one the count, then 12 bytes for each entry: directory, file and
// name. That makes 172 bytes for 14 entries and 184 for the 15 of an LX card.
Bytes makeFileList(bool isLx)
{
    Bytes entries;
    uint8_t count = 0;
    for (const auto& row : kListedFiles)
        if (isLx || !row.onlyLx) {
            Bytes name = bytesOf(row.name);
            // Zeros fill the name, so an entry without one still has its eight bytes.
            name.resize(8);
            entries += twoBytes(row.directory) + twoBytes(row.file) + name;
            ++count;
        }
    return Bytes{0x01, 0x00, 0x00, count} + entries;
}

// Pads with zeros but never cuts: 5 with two digits gives "05".
std::string toHex(unsigned value, int digits)
{
    char text[16];
    std::snprintf(text, sizeof text, "%0*X", digits, value);
    return text;
}

// save writes it and both the constructor and load read with it, so all three have to use the same
// text.
constexpr char kTitle[] = "simcard ias 1";

} // namespace

// The profile comes first, because the parts after it are built from its restored values. The
// parts also share m_access and m_random, so the order of the members in the class matters.
IasCard::IasCard(const IasProfile& profile, const std::string& state)
    : m_profile(restoreProfile(profile, kTitle, state)), m_random(profile.seed, profile.firstRandom),
      m_access(m_profile.layout), m_files(m_access, m_profile.capacity), m_pins(m_access, m_random, m_profile),
      m_keys(m_access, m_random, m_profile), m_authentication(m_access, m_random, m_profile)
{
    // A restored card is made like a new one first. What the state then doesn't name, such as the
    // administrator's key, keeps its initial value; PINs and files are the exception, see load.
    personalise();
    if (!state.empty())
        load(state);
}

void IasCard::personalise()
{
    m_files.addDirectory(kMasterFile, kMasterRules, "");
    m_files.addDirectory(kMscp, kDirectoryRules, "mscp");
    m_files.addDirectory(kBkP11, kDirectoryRules, "bk_p11");

    const bool isLx = m_profile.edition == IasEdition::LX;
    // Four entries of three bytes: a number, the length 1 and the value.
    const Bytes staticData{0x01, 0x01, 0x01,
                           0x03, 0x01, m_profile.diversifiedKeys,
                           0x05, 0x01, m_profile.pinPolicy,
                           0x07, 0x01, m_profile.defaultPins};
    // Signs the serial number followed by the content of file 0010. A host can put both together
    // again from files 0001 and 0010, so they must be built from the same values as here.
    const Bytes signature = ecdsaSign(test_keys::kCurve, test_keys::root(), sha256(m_profile.serial + staticData));
    const uint8_t isDefault = m_profile.defaultPins;
    // The length given here is final, since an update can't enlarge a file. File 0004 starts with
    // no bytes at all: to fill it, a host has to delete it and create it with a size.
    const struct
    {
        IasFiles::Id id;
        Bytes rules;
        Bytes content;
    } rows[] = {
        {{kMasterFile, 0x0001}, kReadOnly, bytesOf("SIMCARD1") + m_profile.serial},
        {{kMasterFile, 0x0002}, writable(kAnybodyVerified), Bytes(6)},
        {{kMasterFile, 0x0003}, kReadOnly, Bytes(8)},
        {{kMscp, 0x0004}, writable(kAnybodyVerified), {}},
        {{kMasterFile, 0x0005}, kReadOnly, m_keys.information()},
        {{kMasterFile, 0x0006}, writable(kAdministratorsKey), makeFileList(isLx)},
        {{kMasterFile, 0x0008}, writable(kAnybodyVerified), Bytes(32)},
        {{kMasterFile, 0x0009}, kReadOnly, signature},
        {{kMasterFile, 0x0010}, kReadOnly, staticData},
        {{kMasterFile, 0x0132}, kReadOnly, Bytes(66)},
    };
    for (const auto& row : rows)
        m_files.addFile(row.id, row.rules, row.content);
    // Must agree with the row marked onlyLx in kListedFiles, or the list in file 0006 would be
    // wrong for one of the editions.
    if (isLx)
        m_files.addFile({kMasterFile, 0x0011}, writable(kAnybodyVerified), {isDefault, isDefault});
}

// Session, selected file, open chain and verified PINs aren't written; a restored card starts
// without a selected applet.
std::string IasCard::save() const
{
    CardState state(kTitle);
    // These are read back by restoreProfile in the constructor; load has no loader for them.
    for (const auto& [name, value] : lastingProfileFields(m_profile))
        state.add("profile." + name, value);
    state.add("resets", m_resets);
    state.add("admin", m_authentication.administratorKey);
    for (const auto& [number, keys] : m_authentication.keySets)
        state.add("aes." + toHex(number, 1), keys);
    for (const auto& [reference, pin] : m_pins.save())
        state.add("pin." + toHex(reference, 2), pin);
    for (const auto& [reference, key] : m_keys.save())
        state.add("key." + toHex(reference, 2), key);
    // The name holds directory and file, as in file.3F00.0001. Parameters and content follow each
    // other without a separator, because the length inside the parameters tells where they end.
    for (const auto& [id, file] : m_files.all())
        state.add("file." + toHex(id.first, 4) + "." + toHex(id.second, 4), file.parameters + file.content);
    return state.text();
}

// Each loader returns false for an id or a value that doesn't fit. Files are gathered in a map of
// their own and reach m_files only after the whole text has been read.
void IasCard::load(const std::string& text)
{
    std::map<IasFiles::Id, IasFiles::File> files;
    const CardState::Loaders kinds{
        {"resets", [this](const Bytes&, const Bytes& value) { return replace(m_resets, value); }},
        {"admin",
         [this](const Bytes&, const Bytes& value) { return replace(m_authentication.administratorKey, value); }},
        {"aes",
         [this](const Bytes& id, const Bytes& value) {
             // The count comes first, because operator[] would add a key set that this card
             // doesn't have.
             return id.size() == 1 && m_authentication.keySets.count(id[0]) > 0 &&
                    replace(m_authentication.keySets[id[0]], value);
         }},
        {"pin", [this](const Bytes& id, const Bytes& value) { return id.size() == 1 && m_pins.load(id[0], value); }},
        {"key", [this](const Bytes& id, const Bytes& value) { return id.size() == 1 && m_keys.load(id[0], value); }},
        {"file",
         [&files](const Bytes& id, const Bytes& value) { return id.size() == 4 && IasFiles::load(files, id, value); }},
    };
    const CardState state(kTitle, text);
    m_pins.removeAll(); // the card has those that are named
    state.load(kinds);
    // Selecting the applet and falling back after a deletion both need this entry.
    if (files.count({kMasterFile, kDirectoryItself}) == 0)
        throw std::invalid_argument("the master file, file.3F00.FFFF, is missing");
    m_files.replaceAll(std::move(files));
}
