/// The installed modules of the editions behind the real PC/SC service. A module that lacks one of its edition's files
/// still links, so each of those files is named here beside a check that fails without it.
#include "common/configurator.h"
#include "tests/card/pcsc_service.h"
#include "tests/support/exported_names.h"
#include "tests/support/installation.h"
#include "tests/support/loaded_module.h"
#include "tests/token/fixture/recorded_card.h"
#include "tests/token/fixture/test_key.h"
#include "tests/token_ias/fixture/administrator.h"
#include "token/pins/pin_program.h"

#include <PCSC/winscard.h>
#include <future>

using namespace std::chrono_literals;

namespace {

struct Edition
{
    IasEdition card;
    std::string name; // in file names
    std::string label;
    std::string containerTag;

    std::string module() const { return "/usr/local/lib/libtalvo" + name + "cm11.so"; }
    std::string settings() const { return "/usr/local/etc/vandor/talvo" + name + "cm.x64.cfg"; }
};

const Edition kK = {IasEdition::K, "k", "Talvo+K", "Talvo+K"};
const Edition kLx = {IasEdition::LX, "lx", "Talvo+LX", "Talvo+LX"};
const Edition kKs = {IasEdition::KS, "ks", "Talvo+K Seal", "Talvo+KS"};

template <size_t Size>
std::string textOf(const CK_UTF8CHAR (&field)[Size])
{
    const std::string text(field, field + Size);
    return text.substr(0, text.find_last_not_of(' ') + 1);
}

/// The lines of a settings file that are in force.
std::string settingsOf(const Edition& edition) { return ReadCommand("grep '^[^#]' " + edition.settings()); }

class Editions : public testing::Test
{
protected:
    ~Editions() override
    {
        if (module)
            (*module)->C_Finalize(nullptr);
    }

    void insert(const Edition& edition, IasProfile profile = {})
    {
        profile.edition = edition.card;
        plug.reset();
        card.emplace(profile);
        plug.emplace(*card);
        service.insert(*plug);
    }

    /// A program starts with the edition's module, and with the edition's card in the reader.
    void start(const Edition& edition, const IasProfile& profile = {})
    {
        insert(edition, profile);
        module.emplace(edition.module());
        ASSERT_EQ(CKR_OK, (*module)->C_Initialize(nullptr));
        slot = module->GetSlots(CK_TRUE).at(0);
    }

    Session open() const { return Session(module->GetFunctions(), slot); }
    static void writeSettings(const Edition& edition, const char* lines) { std::ofstream(edition.settings()) << lines; }

    /// Another client of the service wants a transaction; it is ready once it has had one.
    std::future<bool> askForCard() const
    {
        return std::async(std::launch::async, [this] {
            SCARDCONTEXT context = 0;
            SCARDHANDLE handle = 0;
            DWORD protocol = 0;
            const bool hasCard = SCardEstablishContext(SCARD_SCOPE_SYSTEM, nullptr, nullptr, &context) == 0 &&
                                 SCardConnect(context, reader.c_str(), SCARD_SHARE_SHARED, SCARD_PROTOCOL_ANY, &handle,
                                              &protocol) == 0 &&
                                 SCardBeginTransaction(handle) == 0 &&
                                 SCardEndTransaction(handle, SCARD_LEAVE_CARD) == 0;
            SCardDisconnect(handle, SCARD_LEAVE_CARD);
            SCardReleaseContext(context);
            return hasCard;
        });
    }

    /// When the card stays locked, the module is finalised, so that the other client comes to an end.
    bool getsCard(std::future<bool> other) const
    {
        if (other.wait_for(30s) == std::future_status::ready)
            return other.get();
        (*module)->C_Finalize(nullptr);
        return false;
    }

    const CInstallation installation;
    PcscService service;
    const std::string reader = service.plug();
    std::optional<RecordedCard> card;
    std::optional<CardPlug> plug;
    std::optional<CLoadedModule> module;
    CK_SLOT_ID slot = 0;
};

} // namespace

TEST_F(Editions, AreInstalledWithTheirOwnSettingsAndSignedPinProgram)
{
    for (const Edition& edition : {kK, kLx, kKs}) {
        SCOPED_TRACE(edition.name);
        EXPECT_EQ(GetStandardNames(), GetExportedNames(edition.module()));
        EXPECT_EQ(settingsOf(kK), settingsOf(edition));

        const std::string provider = CConfigurator(edition.settings().c_str()).GetText("P11PinProvider").value_or("");
        const std::string program = SelectPinProgram(provider.c_str(), edition.module(), "/usr/local/lib/");
        EXPECT_EQ("/usr/local/lib/talvo" + edition.name + "cm11", program);
        EXPECT_TRUE(CheckPinProgram(program, program + ".sig"));
        EXPECT_NE("0\n", ReadCommand("grep -c -F " + edition.settings() + " " + program));
        // pin_cache.cpp
        EXPECT_EQ(edition.name == "lx", ReadCommand("grep -c P11PCUN " + edition.module()) == "0\n");
    }
}

TEST_F(Editions, KnowOnlyTheirOwnCard)
{
    for (const Edition& ofCard : {kK, kLx, kKs}) {
        insert(ofCard);
        for (const Edition& edition : {kK, kLx, kKs}) {
            SCOPED_TRACE("card " + ofCard.name + ", module " + edition.name);
            const CLoadedModule loaded(edition.module());
            ASSERT_EQ(CKR_OK, loaded->C_Initialize(nullptr));
            CK_INFO library;
            EXPECT_EQ(CKR_OK, loaded->C_GetInfo(&library));
            EXPECT_EQ(edition.label + " PKCS#11 library", textOf(library.libraryDescription));

            CK_TOKEN_INFO token;
            const CK_SLOT_ID own = loaded.GetSlots(CK_FALSE).at(0);
            const bool isKnown = loaded->C_GetTokenInfo(own, &token) == CKR_OK;
            EXPECT_EQ(edition.card == ofCard.card, isKnown);
            if (isKnown) {
                EXPECT_EQ(edition.label + " 6031000000010001", textOf(token.label));
                const Session session(loaded.GetFunctions(), own);
                EXPECT_EQ(CKR_OK, session.login());
                const Bytes name =
                    session.get(session.generateEc("prime256v1").privateKey, CKA_CUSTOM_TOKEN_CONTAINER_NAME);
                EXPECT_EQ(0u, std::string(name.begin(), name.end()).find(edition.containerTag));
            }
            EXPECT_EQ(CKR_OK, loaded->C_Finalize(nullptr));
        }
    }
}

TEST_F(Editions, LxTakesACardFromItsDefaultPinsToASignatureAndBack)
{
    IasProfile delivered;
    delivered.defaultPins = true;
    start(kLx, delivered); // edition_file.cpp
    const Session session = open();
    const auto initToken = [&] {
        Bytes pin = bytesOf("975310"), label(32, ' ');
        return (*module)->C_InitToken(slot, pin.data(), pin.size(), label.data());
    };

    ASSERT_EQ(CKR_OK, loginWithResponse(session)); // vendor_rows.cpp, login_types.cpp
    EXPECT_TRUE(isAdministrator(session));
    EXPECT_EQ(CKR_OK, session.set(0, {{CKA_CUSTOM_TOKEN_ADMIN_KEY_CHANGE, otherAdminKey()}}));
    EXPECT_EQ(CKR_OK, initToken());             // init_token.cpp
    EXPECT_EQ(CKR_OK, session.initPin("2468")); // pin_changes.cpp
    ASSERT_EQ(CKR_OK, session.logout());
    EXPECT_FALSE(isAdministrator(session)); // admin_key_end.cpp
    EXPECT_EQ(CKR_USER_NOT_LOGGED_IN, session.initPin("1357"));

    ASSERT_EQ(CKR_OK, session.login(CKU_USER, "2468"));
    const KeyPair pair = session.generateRsa(1024, {}, KeyUse::SignatureOnly); // container_rules.cpp, key_slots.cpp
    ASSERT_EQ(CKR_OK, pair.code);
    EXPECT_EQ(CKR_OK, TestKey::of(session, pair.publicKey).checkSigning(session, pair.privateKey));
    ASSERT_EQ(CKR_OK, session.logout());

    EXPECT_EQ(CKR_DEVICE_ERROR, loginWithResponse(session));
    ASSERT_EQ(CKR_OK, loginWithResponse(session, otherAdminKey()));
    EXPECT_EQ(CKR_OK, initToken()); // admin_rights.cpp
    EXPECT_TRUE(session.find({{CKA_CLASS, CKO_PUBLIC_KEY}}).empty());
    ASSERT_EQ(CKR_OK, session.logout());
    EXPECT_EQ(CKR_USER_PIN_NOT_INITIALIZED, session.login(CKU_USER, "2468"));
    EXPECT_EQ(CKR_OK, session.login(CKU_SO, "975310"));
}

TEST_F(Editions, KsMakesAsManySealsAsItsSettingsAllow)
{
    writeSettings(kKs, "P11PCUN=2\n");
    start(kKs);
    const Session session = open();
    ASSERT_EQ(CKR_OK, session.login());
    const KeyPair pair = session.generateEc("prime256v1", {}, KeyUse::SignatureOnly);
    const TestKey key = TestKey::of(session, pair.publicKey);
    session.add(key.certificate("seal", CertificateKind::Seal));

    ASSERT_EQ(CKR_OK, session.login(CKU_CONTEXT_SPECIFIC, kSignaturePin));
    for (const CK_RV code : {CKR_OK, CKR_OK, CKR_PIN_EXPIRED}) // seal_signing.cpp, pin_cache_limits.cpp
        EXPECT_EQ(code, key.checkSigning(session, pair.privateKey));
}

TEST_F(Editions, KsKeepsOthersWaitingFromTheFirstSessionToTheLast)
{
    start(kKs);
    const Session shared = open();
    ASSERT_TRUE(getsCard(askForCard()));
    ASSERT_EQ(CKR_OK, shared.close());

    for (const bool closesAll : {false, true}) {
        writeSettings(kKs, "ExceptionP11=0x02000000\n");
        const Session first = open();
        const Session second = open();
        std::future<bool> other = askForCard();
        EXPECT_EQ(CKR_OK, first.login());
        EXPECT_EQ(CKR_OK, first.close());
        EXPECT_EQ(std::future_status::timeout, other.wait_for(500ms)); // exclusive_mode.cpp
        if (!closesAll)
            writeSettings(kKs, ""); // the card is let go all the same
        EXPECT_EQ(CKR_OK, closesAll ? (*module)->C_CloseAllSessions(slot) : second.close());
        ASSERT_TRUE(getsCard(std::move(other)));
    }
}

TEST_F(Editions, KsLetsTheCardGoWhenNoSessionOpens)
{
    writeSettings(kKs, "ExceptionP11=0x02000000\n");
    start(kKs);
    {
        const std::lock_guard<std::mutex> lock(plug->cardLock());
        card->forge = [](const Bytes& command, Bytes& answer) {
            if (command[1] == 0xB0) // READ BINARY
                answer = {0x65, 0x81};
        };
    }
    CK_SESSION_HANDLE session = 0;
    EXPECT_EQ(CKR_DEVICE_ERROR, (*module)->C_OpenSession(slot, kReadOnly, nullptr, nullptr, &session));
    EXPECT_TRUE(getsCard(askForCard()));
}
