/*
 * Lets the store's tests look and reach behind the PKCS #11 interface: files are read, replaced or
 * zeroed directly in the test card, and the container map is taken apart into records and packed
 * again. The map helpers read through contentOf, which finds its file through fileOf, so a missing
 * map ends in an exception and not in an empty result. What is changed this way goes past the
 * token, which can still hold what it read earlier; hence tests restart the module or insert the
 * card anew when the token has to notice.
 */
#include "tests/base/token_eid/store/store_helpers.h"

#include "base/cardlib/files/stored_file_format.h"

const TestKey& smallKey(int number)
{
    static std::map<int, TestKey> keys;
    // References handed out earlier stay valid when another number is added, because std::map does
    // not move its elements.
    if (keys.count(number) == 0)
        keys.emplace(number, TestKey::newRsa(1024));
    return keys.at(number);
}

EidSetup withoutSessionPins()
{
    EidSetup setup;
    setup.profile.sessionPins = false;
    return setup;
}

void addAll(const Session& session, const TestKey& key, const char* label, const Attributes& privateKey)
{
    session.add(with(key.privateKey(label), privateKey));
    session.add(key.publicKey(label));
    session.add(key.certificate(label));
}

CK_RV signByModulus(const Session& session, const TestKey& key)
{
    // The search goes by modulus and not by label, so it also works when the file that holds the
    // key's label is damaged.
    const auto found =
        session.find({{CKA_CLASS, CKO_PRIVATE_KEY}, {CKA_MODULUS, valueIn(key.publicKey(""), CKA_MODULUS)}});
    return found.size() == 1 ? key.checkSigning(session, found[0]) : CKR_KEY_HANDLE_INVALID;
}

Names filesIn(const EidModule& module, const char* directory)
{
    Bytes field = bytesOf(directory);
    // Directories are looked up by their whole name field, so the name is first padded to that
    // length. A directory that does not exist makes at() throw.
    field.resize(kNameFieldLength);
    Names names;
    // A name ends at its first zero byte, or at the end of the field if it fills it.
    for (const auto& [name, file] : module.card().inside().files().all().at(field))
        names.emplace(name.begin(), std::find(name.begin(), name.end(), 0));
    return names;
}

EidFiles::File& fileOf(const EidModule& module, const char* directory, const char* name)
{
    EidFiles::File* file = module.card().inside().files().find(directory, name);
    if (file == nullptr)
        throw std::invalid_argument(std::string("the card has no file ") + name);
    return *file;
}

Bytes contentOf(const EidModule& module, const char* directory, const char* name)
{
    const EidFiles::File& file = fileOf(module, directory, name);
    if (file.stored.empty())
        return {};
    CCardContext memory;
    memory.allocator = cardlib::MakeAllocatorTable(nullptr, nullptr, nullptr);
    CCardBuffer bytes;
    EXPECT_EQ(0u, bytes.Append(memory, file.stored.data(), file.stored.size()));
    // A failed unpacking is reported but does not stop the test; the caller then gets whatever the
    // buffer holds.
    EXPECT_EQ(0u, cardlib::UnpackFile(memory, BKMD_IsCompressedFile(directory, name), file.plainLength, bytes)) << name;
    return {bytes.begin(), bytes.end()};
}

void spoil(const EidModule& module, const char* directory, const char* name)
{
    Bytes& stored = fileOf(module, directory, name).stored;
    // Only the stored bytes become zero. Their number, the plain length and the access condition
    // stay as they were.
    std::fill(stored.begin(), stored.end(), 0);
}

std::vector<container_map_record> mapOf(const EidModule& module)
{
    const Bytes image = contentOf(module, kMscp, "cmapfile");
    std::vector<container_map_record> records;
    // The division drops an incomplete record at the end: an image of two and a half records gives
    // two.
    for (size_t index = 0; index < image.size() / kMapRecordSize; ++index)
        records.push_back(LoadMapRecord(image.data(), index));
    return records;
}

void putMap(const EidModule& module, const std::vector<container_map_record>& records)
{
    Bytes image;
    for (const container_map_record& record : records)
        image += memoryOf(record);
    module.card().inside().files().put(kMscp, "cmapfile", image);
}

Bytes mapFlags(const EidModule& module)
{
    Bytes flags;
    for (const container_map_record& record : mapOf(module))
        flags.push_back(record.flags);
    return flags;
}

KeyIds keysOn(const EidModule& module)
{
    KeyIds ids;
    for (const auto& [id, key] : module.card().inside().keys().save())
        ids.push_back(id);
    return ids;
}

void insertCardWithSiblings(EidModule& module)
{
    const Session session = module.openAsUser();
    // Forbidding decryption makes this a signature key. The two keys first land in containers 0
    // and 1.
    session.add(with(smallKey(1).privateKey(""), {{CKA_SIGN, true}, {CKA_DECRYPT, false}}));
    session.add(with(smallKey(2).privateKey(""), {{CKA_SIGN, true}, {CKA_DECRYPT, true}}));
    container_map_record record = mapOf(module).at(0);
    // Both keys have 1024 bits, so the signature key's length also serves to announce the exchange
    // key in the same record.
    record.exchangeKeyBits = record.signatureKeyBits;

    std::string state = EidCard({}).save();
    std::istringstream lines(module.card().save());
    // Only the key lines move to the state of an empty card, each with its container number set to
    // 00, so "key.01" becomes "key.00". The rest of the line is kept and has to tell the two keys
    // apart.
    for (std::string line; std::getline(lines, line);)
        if (line.rfind("key.", 0) == 0)
            state += line.replace(0, strlen("key.00"), "key.00") + "\n";
    reinsert(module, state);
    // The map is written last, since inserting the card replaces everything written before.
    putMap(module, {record});
}

void reinsert(EidModule& module, const std::string& state)
{
    module.insertCard(std::make_shared<RecordedEidCard>(EidProfile(), state.empty() ? module.card().save() : state));
}

void refuseAfter(RecordedEidCard& card, uint8_t after, uint8_t instruction, int count)
{
    // The flag is shared because the lambda's own captures are constant, and copies of the lambda
    // must agree on whether the fault was already ordered.
    auto isOrdered = std::make_shared<bool>(false);
    card.forge = [=, &card](const Bytes& command, Bytes&) {
        // The flag is touched only when the instruction matches, so other commands do not use up
        // the one order.
        if (command[1] == after && !std::exchange(*isOrdered, true))
            card.fault(CardFault::Status, count, instruction, kNoDiagnosis);
    };
}
