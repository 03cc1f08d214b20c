/// Authentication with certificates, and the record of a key that was made after it.
#include "common/random_source.h"
#include "deployment_keys.h"
#include "ias/card/auth_asym.h"
#include "ias/card/key_gen_logger.h"
#include "tests/card/card_tlv.h"
#include "tests/card/cv_certificate.h"
#include "tests/common/temporary_folder.h"
#include "tests/ias/connected_card.h"
#include "tests/pkcs11/recording_log.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <sys/stat.h>

namespace {

template <size_t N>
constexpr CByteRun run(const uint8_t (&bytes)[N])
{
    return {bytes, N};
}
const CByteRun kCredential[] = {run(deployment::kTerminalCertificate), run(deployment::kTerminalKey)};

struct Terminal : ConnectedCard
{
    using ConnectedCard::ConnectedCard;

    bool authenticate(const CByteRun (&credential)[2] = kCredential)
    {
        authentication.set_card(&card);
        authentication.set_logger(&logger);
        authentication.set_credential(credential, 2);
        return authentication.authenticate();
    }

    c_ias_key_gen_logger logger;
    c_ias_auth_asym authentication;
};

bool holds(const Bytes& bytes, const Bytes& part)
{
    return std::search(bytes.begin(), bytes.end(), part.begin(), part.end()) != bytes.end();
}

/// The first 32 bytes become the private value of the host's key.
bool drawKnownKey(void* data, size_t size)
{
    const Bytes key = sha256(bytesOf("host"));
    for (size_t i = 0; i < size; ++i)
        static_cast<uint8_t*>(data)[i] = key[i % key.size()];
    return true;
}

} // namespace

TEST(AuthAsym, KnownSession)
{
    IasProfile profile;
    profile.firstRandom = test_keys::countUp(0x00, 8) + test_keys::countUp(0x50, 16);
    Terminal terminal(profile);
    const CRecordingLog log;
    SetRandomSource(drawKnownKey);
    EXPECT_TRUE(terminal.authenticate()) << std::hex << terminal.authentication.get_last_error();
    SetRandomSource(nullptr);

    const Bytes point = publicPoint(test_keys::kCurve, sha256(bytesOf("host")));
    uint8_t mac[kIasMacLength];
    EXPECT_TRUE(terminal.provider.make_mac(point.data(), point.size(), mac));
    EXPECT_EQ("9310E5990F9A3950", ToHexText(mac, sizeof mac));
    CBuffer frame;
    EXPECT_TRUE(terminal.provider.wrap({0x00, 0xD6, 0x00, 0x00, {"\1\2", 2}}, frame));
    EXPECT_EQ("0CD600001D871101E83496D3FB950F81B03B438D2FD30C678E08077CD774F5CE9F9B",
              ToHexText(frame.GetData(), frame.GetLength()));

    const std::string text = log.GetText();
    const Bytes hostKey = sha256(bytesOf("host"));
    const std::string secrets[] = {ToHexText(hostKey.data(), hostKey.size()),
                                   "BD958657EA470EF887448B470E4C8854", // what both have in common
                                   "33B98B2FE4A18AB0EAC258EBF62F9F83", "2E30073187CF36DDBAEB3C5EC363CC26"};
    EXPECT_NE(std::string::npos, text.find("c_ias_auth_asym::authenticate( 0x00000000 )"));
    for (const std::string& secret : secrets)
        EXPECT_EQ(std::string::npos, text.find(secret));
}

TEST(AuthAsym, SessionIsUsedAndPinsStay)
{
    Terminal terminal;
    ASSERT_TRUE(terminal.verifyPin());
    terminal.watched->takeCommands();
    ASSERT_TRUE(terminal.authenticate());
    // The certificate in two links, the card's in two parts, the CPLC, a challenge, the proof.
    EXPECT_EQ("2A 2A CA C0 CA 84 86", terminal.watched->takeCommands());
    EXPECT_EQ(kSmOn, terminal.provider.get_flags());
    bool verified = false;
    EXPECT_TRUE(terminal.applet.mutual_authenticate_status(&verified) && verified);
    EXPECT_TRUE(terminal.applet.pin_verify_status(0x81, &verified) && verified);
}

TEST(AuthAsym, OnlyTheCardItselfGetsIn)
{
    const Bytes serial = IasProfile().serial;
    const Bytes point = publicPoint(test_keys::kCurve, test_keys::card());
    const auto certificate = [&](const Bytes& holder, const Bytes& rootKey) {
        return issueCertificate({holder, point}, rootKey);
    };
    const struct
    {
        const char* what;
        uint8_t ins;
        Bytes answer; // empty: a bit of the card's own is changed
        unsigned long expected;
    } rows[] = {
        {"its certificate as it is", 0xCA, certificate(serial, test_keys::root()), 0},
        {"another card's certificate", 0xCA, certificate(bytesOf("12345678"), test_keys::root()), kNteBadSignature},
        {"a certificate of its own making", 0xCA, certificate(serial, test_keys::card()), kNteBadSignature},
        {"a certificate without a key", 0xCA, element("7F21", element("5F37", Bytes(64))), kNteNotFound},
        {"no certificate", 0xCA, bytesOf("certificate"), kNteBadData},
        {"a proof without the card's key", 0x86, {}, kNteFail},
        {"no proof", 0x86, element("7C", element("81", Bytes(16))), kNteFail},
        {"a short random number", 0x86, element("7C", element("81", Bytes(8))), kNteBadData},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        Terminal terminal;
        terminal.watched->forge = [&](const Bytes& command, Bytes& answer) {
            if (command[1] != row.ins || (row.ins == 0xCA && command[2] != 0x7F))
                return;
            if (row.answer.empty())
                answer[answer.size() - 3] ^= 1;
            else
                answer = row.answer + Bytes{0x90, 0x00};
        };
        EXPECT_EQ(row.expected == 0, terminal.authenticate());
        EXPECT_EQ(row.expected, terminal.authentication.get_last_error());
        EXPECT_EQ(row.expected == 0 ? kSmOn : kSmOff, terminal.provider.get_flags());
        EXPECT_EQ(row.expected == 0, terminal.applet.get_apdu_logger() != nullptr);
    }
}

TEST(AuthAsym, WhatItCannotDoWithout)
{
    const uint8_t otherKey[] = {0x30, 0x03, 0x02, 0x01, 0x01};
    const CByteRun badKey[] = {kCredential[0], run(otherKey)};
    const CByteRun badCertificate[] = {{"\x7F\x21\0", 3}, kCredential[1]};
    const CByteRun nothing[] = {{nullptr, 0}, {nullptr, 0}};
    Terminal terminal;
    EXPECT_FALSE(terminal.authenticate(badKey));
    EXPECT_EQ(kNteBadKey, terminal.authentication.get_last_error());
    EXPECT_FALSE(terminal.authenticate(badCertificate));
    EXPECT_EQ(kNteNotFound, terminal.authentication.get_last_error());
    EXPECT_FALSE(terminal.authenticate(nothing));
    EXPECT_EQ(kScardInvalidHandle, terminal.authentication.get_last_error());
    terminal.applet.set_sm_provider(nullptr);
    EXPECT_FALSE(terminal.authenticate());
    EXPECT_EQ(kErrorInvalidHandle, terminal.authentication.get_last_error());
}

TEST(KeyGenLogger, RecordsHowAKeyWasMade)
{
    constexpr uint8_t kKey = 0x4B; // EC, 256 bits
    Terminal terminal;
    const Bytes id = terminal.watched->applicationId();
    c_ias_data_cplc cplc;
    const uint8_t* cplcData = nullptr;
    uint64_t length = 0;
    ASSERT_TRUE(terminal.verifyPin() && terminal.applet.get_data(cplc) && cplc.get_item(kCplcAll, &cplcData, &length));
    c_ias_key_gen_logger& logger = terminal.logger;
    EXPECT_TRUE(logger.set_applet_id(id.data(), id.size()));
    EXPECT_TRUE(logger.set_card_serial(IasProfile().serial.data(), 8));
    EXPECT_TRUE(logger.set_card_id("cardid", 6));
    EXPECT_FALSE(logger.set_cplc(cplcData, length - 1));
    EXPECT_TRUE(logger.set_cplc(cplcData, length));
    EXPECT_FALSE(logger.set_card_id("", 0));

    ASSERT_TRUE(terminal.authenticate());
    c_ias_applet_key_ecc key;
    key.set_byte(kObjectReference, kKey);
    key.set_int(kKeyPurpose, kPurposeSignatureKey);
    CBuffer origin;
    EXPECT_TRUE(terminal.verifyPin() && terminal.applet.generate_key_pair(key) && terminal.applet.select_file(0x3F00) &&
                terminal.applet.read_binary(0x0132, 0, 66, origin) && terminal.applet.get_data(key));
    terminal.applet.set_apdu_logger(nullptr);

    // The card vouches for the key.
    const uint8_t* point = nullptr;
    ASSERT_TRUE(key.get_bytes(kEccPublicPoint, &point, &length));
    const Bytes file(origin.GetData(), origin.GetData() + origin.GetLength());
    EXPECT_EQ((Bytes{0x01, kKey}), slice(file, 0, 2));
    EXPECT_TRUE(ecdsaVerify(test_keys::kCurve, publicPoint(test_keys::kCurve, test_keys::card()),
                            sha256(IasProfile().serial + Bytes{kKey} + Bytes(point, point + length)),
                            slice(file, 2, 64)));

    uint64_t size = 0;
    ASSERT_TRUE(logger.export_record(nullptr, &size));
    Bytes record(size);
    ASSERT_TRUE(logger.export_record(record.data(), &size));
    EXPECT_EQ(Bytes{2}, valueAt(record, "30/02"));
    EXPECT_EQ(id, valueAt(record, "30/80"));
    EXPECT_EQ(IasProfile().serial, valueAt(record, "30/81"));
    EXPECT_EQ(bytesOf("cardid"), valueAt(record, "30/82"));
    EXPECT_EQ(45u, valueAt(record, "30/83").size());
    // Of the PIN only that there was one, and what the card says of the key.
    EXPECT_TRUE(holds(record, element("04", {0x00, 0x20, 0x00, 0x81}) + element("04", {0x90, 0x00})));
    EXPECT_TRUE(holds(record, file + Bytes{0x90, 0x00}));

    const CTemporaryFolder folder;
    ASSERT_TRUE(logger.save(folder.Write("origin", "an older one, which everybody can read").c_str()));
    EXPECT_EQ(std::string(record.begin(), record.end()), folder.Read("origin"));
    struct stat status = {};
    ASSERT_EQ(0, stat(folder.GetPath("origin").c_str(), &status));
    EXPECT_EQ(0600u, status.st_mode & 0777);
    --size;
    EXPECT_FALSE(logger.export_record(record.data(), &size));
}
