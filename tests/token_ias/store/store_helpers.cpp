#include "tests/token_ias/store/store_helpers.h"

#include "common/bytes/hex_text.h"
#include "token_ias/card/card_files.h"

#include <random>
#include <sstream>

namespace {

constexpr CK_ATTRIBUTE_TYPE kPictured[] = {
    CKA_TOKEN,
    CKA_PRIVATE,
    CKA_MODIFIABLE,
    CKA_APPLICATION,
    CKA_VALUE,
    CKA_ID,
    CKA_SUBJECT,
    CKA_ISSUER,
    CKA_SERIAL_NUMBER,
    CKA_CERTIFICATE_CATEGORY,
    CKA_CHECK_VALUE,
    CKA_START_DATE,
    CKA_END_DATE,
    CKA_KEY_TYPE,
    CKA_LOCAL,
    CKA_KEY_GEN_MECHANISM,
    CKA_ALLOWED_MECHANISMS,
    CKA_SIGN,
    CKA_DECRYPT,
    CKA_VERIFY,
    CKA_ENCRYPT,
    CKA_SENSITIVE,
    CKA_ALWAYS_SENSITIVE,
    CKA_ALWAYS_AUTHENTICATE,
    CKA_MODULUS,
    CKA_MODULUS_BITS,
    CKA_PUBLIC_EXPONENT,
    CKA_EC_PARAMS,
    CKA_EC_POINT,
};

Bytes bytesIn(const CBuffer& buffer) { return {buffer.GetData(), buffer.GetData() + buffer.GetLength()}; }

std::string hexOf(const Bytes& bytes) { return ToHexText(bytes.data(), bytes.size()); }

std::string nameOf(const Session& session, CK_OBJECT_HANDLE object)
{
    const std::vector<std::string> classNames = {"data ", "certificate ", "public ", "private "};
    const Bytes label = session.get(object, CKA_LABEL);
    return classNames.at(session.getNumbers(object, CKA_CLASS).at(0)) + std::string(label.begin(), label.end());
}

} // namespace

Attributes dataObject(const std::string& label, const Bytes& value, bool isPrivate)
{
    return {{CKA_CLASS, CKO_DATA}, {CKA_TOKEN, true},          {CKA_PRIVATE, isPrivate},
            {CKA_LABEL, label},    {CKA_APPLICATION, "tests"}, {CKA_VALUE, value}};
}

Attributes foreignCertificate(const char* label, CertificateKind kind)
{
    return TestKey::newEc().certificate(label, kind);
}

Bytes valueIn(const Attributes& attributes, CK_ATTRIBUTE_TYPE type)
{
    for (const Attribute& attribute : attributes)
        if (attribute.type == type)
            return attribute.value;
    throw std::invalid_argument("the template has no such attribute");
}

Bytes noise(size_t length)
{
    std::mt19937 generator;
    Bytes bytes(length);
    std::generate(bytes.begin(), bytes.end(), [&] { return static_cast<uint8_t>(generator()); });
    return bytes;
}

Picture pictureOf(const Session& session)
{
    constexpr size_t kLongestShown = 20;
    Picture picture;
    for (const CK_OBJECT_HANDLE object : session.find()) {
        std::ostringstream lines;
        for (const CK_ATTRIBUTE_TYPE type : kPictured)
            if (const auto [code, value] = session.read(object, type); code == CKR_OK)
                lines << std::hex << type << '=' << hexOf(value.size() > kLongestShown ? hashOf("SHA1", value) : value)
                      << '\n';
        picture.emplace(nameOf(session, object), lines.str());
    }
    return picture;
}

Names namesOf(const Session& session)
{
    Names names;
    for (const CK_OBJECT_HANDLE object : session.find())
        names.insert(nameOf(session, object));
    return names;
}

Session expectSameAfterRestart(TestModule& module, const Session& session)
{
    const Picture before = pictureOf(session);
    module.restart();
    const Session next = module.openAsUser();
    EXPECT_EQ(before, pictureOf(next));
    return next;
}

CK_RV signWith(const Session& session, const char* label, const TestKey& key)
{
    return key.checkSigning(session, session.findOne(CKO_PRIVATE_KEY, label));
}

CK_RV signWith(const Session& session, const char* label)
{
    return signWith(session, label, TestKey::of(session, session.findOne(CKO_PUBLIC_KEY, label)));
}

CardFiles::CardFiles(const TestModule& module) { load(module.card().save()); }

void CardFiles::load(const std::string& state)
{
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
    load(state.replace(state.find(hexOf(stored)), 2 * stored.size(), hexOf(spoilt)));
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
        if (command[1] == after && !std::exchange(isOrdered, true))
            card.fault(CardFault::Status, count, instruction, kMemoryFailure);
    };
}

void sweep(TestModule& module, CardFault fault, int instruction, const std::function<CK_RV(const Session&)>& operation,
           const std::function<void(const Session&, CK_RV)>& check)
{
    const std::string state = module.card().save();
    const auto start = [&] {
        module.insertCard(std::make_shared<RecordedCard>(editionProfile(), state));
        const Session session = module.openAsUser();
        module.card().takeCommands();
        return session;
    };
    ASSERT_EQ(CKR_OK, operation(start()));
    const Commands commands = module.card().takeCommands();
    const size_t total = instruction == kAnyIns ? commands.size() : countOf(commands, instruction);
    ASSERT_GT(total, 0u);

    for (size_t count = 1; count <= total && !testing::Test::HasFailure(); ++count) {
        SCOPED_TRACE("at command " + std::to_string(count) + " of " + std::to_string(total));
        const Session session = start();
        module.card().fault(fault, static_cast<int>(count), instruction, kNoDiagnosis);
        const CK_RV code = operation(session);
        check(session, code);
    }
}

void reinsert(TestModule& module)
{
    module.insertCard(std::make_shared<RecordedCard>(editionProfile(), module.card().save()));
}
