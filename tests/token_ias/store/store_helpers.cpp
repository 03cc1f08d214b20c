/*
 * Lets a test look into the module's card and damage it from outside. The card's state is saved as
 * text and loaded into a separate copy, on which files are read and written through the wrapper;
 * access rules and stored bytes are changed in the text itself, which is then loaded again. The
 * module sees nothing of this until insertInto gives it a card made from the copy. The functions
 * at the end act on the module's own card instead.
 */
#include "tests/token_ias/store/store_helpers.h"

#include "common/bytes/hex_text.h"
#include "token_ias/card/card_files.h"

namespace {

Bytes bytesIn(const CBuffer& buffer) { return {buffer.GetData(), buffer.GetData() + buffer.GetLength()}; }

std::string hexOf(const Bytes& bytes) { return ToHexText(bytes.data(), bytes.size()); }

} // namespace

CardFiles::CardFiles(const TestModule& module) { load(module.card().save()); }

void CardFiles::load(const std::string& state)
{
    // Replaces the whole copy, so nothing obtained from the former card or its wrapper may be used
    // after a load, and the PIN has to be verified again.
    m_card.emplace(editionProfile(), state);
    EXPECT_EQ(0u, m_card->verify());
}

std::set<std::string> CardFiles::list(const char* directory)
{
    const std::vector<std::string> names = ListCardFiles(wrapper(), directory).value();
    return {names.begin(), names.end()};
}

Bytes CardFiles::read(const char* directory, const char* name)
{
    CBuffer content;
    return wrapper().ReadFile(directory, name, &content) ? bytesIn(content) : Bytes();
}

void CardFiles::write(const char* directory, const char* name, const Bytes& content, unsigned long access)
{
    const auto writer = wrapper().ExistFile(directory, name) ? RewriteCardFile : CreateCardFile;
    EXPECT_EQ(0u, writer(wrapper(), directory, name, {content.data(), content.size()}, access).error);
}

void CardFiles::spoil(const char* directory, const char* name, size_t offset, uint8_t value)
{
    CBuffer buffer;
    ASSERT_TRUE(wrapper().ReadStoredFile(directory, name, &buffer));
    const Bytes stored = bytesIn(buffer);
    ASSERT_LT(offset, stored.size());
    const Bytes spoilt = slice(stored, 0, offset) + Bytes(stored.size() - offset, value);
    std::string state = m_card->watched->save();
    // Takes the first place in the state with these bytes, so the file's content must not occur
    // earlier. The length stays the same: 5 bytes spoilt from offset 2 keep 2, change 3 and
    // replace 10 digits.
    load(state.replace(state.find(hexOf(stored)), 2 * stored.size(), hexOf(spoilt)));
}

void CardFiles::leaveToPuk(const char* directory, const char* name)
{
    ASSERT_TRUE(wrapper().ExistDirectory(kMscpDirectory)); // reads the list of files
    const c_ias_file_info* entry = m_card->card->get_file_info_list()->find(directory, name);
    ASSERT_NE(nullptr, entry);
    char line[32];
    snprintf(line, sizeof line, "\nfile.%04X.%04X=", entry->get_directory_id(), entry->get_file_id());
    std::string state = m_card->watched->save();
    // The rules are a byte that names the kinds of access, and a condition for each.
    size_t position = state.find("8C0", state.find(line));
    ASSERT_NE(std::string::npos, position);
    // The digit after "8C0" is the length, which includes the access byte: 7 means 6 conditions.
    // Six characters on, past tag, length and access byte, the first condition starts.
    const int count = state[position + 3] - '0' - 1;
    position += 6;
    // For the directory "" the loop makes one round fewer but starts at the same place, so the
    // last condition keeps its value: of 6, the first 5 are changed. A condition of 00 stays in
    // any case.
    for (int condition = *directory == 0 ? 1 : 0; condition < count; ++condition, position += 2)
        if (state.compare(position, 2, "00") != 0)
            state.replace(position, 2, "12");
    load(state);
}

Bytes CardFiles::containerFlags()
{
    const Bytes map = read(kMscpDirectory, kContainerMapFile);
    Bytes flags;
    for (size_t index = 0; index < map.size() / kMapRecordSize; ++index)
        flags.push_back(LoadMapRecord(map.data(), index).flags);
    return flags;
}

size_t CardFiles::countKeys()
{
    std::vector<MD_CONTAINER_INFO> slots(usualKeySlots().size());
    uint64_t count = slots.size();
    EXPECT_TRUE(wrapper().GetContainersInfo(slots.data(), &count));
    return std::count_if(slots.begin(), slots.end(), [](const MD_CONTAINER_INFO& slot) { return slot.isValid; });
}

void CardFiles::insertInto(TestModule& module) const
{
    module.insertCard(std::make_shared<RecordedCard>(editionProfile(), m_card->watched->save()));
}

void refuseAfter(RecordedCard& card, uint8_t after, uint8_t instruction, int count)
{
    card.forge = [&card, after, instruction, count, isOrdered = false](const Bytes& command, Bytes&) mutable {
        // The exchange is reached only by a command of the kind `after`, so the first of these
        // orders the fault and later ones don't order it again.
        if (command[1] == after && !std::exchange(isOrdered, true))
            card.fault(CardFault::Status, count, instruction, kMemoryFailure);
    };
}

void sweep(TestModule& module, CardFault fault, int instruction, const std::function<CK_RV(const Session&)>& operation,
           const std::function<void(const Session&, CK_RV)>& check)
{
    sweepCard(module, editionProfile(), fault, instruction, operation, check);
}

void reinsert(TestModule& module)
{
    module.insertCard(std::make_shared<RecordedCard>(editionProfile(), module.card().save()));
}
