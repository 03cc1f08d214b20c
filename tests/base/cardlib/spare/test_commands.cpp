/*
 * Checks commands byte by byte against cards that answer from a script or as a model of the chip.
 * Tables of calls, each wrapped to take its card later, show what goes out, which commands demand
 * secure messaging and what is refused before the card is asked. The other tests work mostly on
 * data in memory: policy bits, role names and the cryptograms of a handshake, which OpenSSL
 * computes a second time.
 */
#include "base/cardlib/spare/applet_data.h"
#include "base/cardlib/spare/cleanup.h"
#include "base/cardlib/spare/context.h"
#include "base/cardlib/spare/des_challenge.h"
#include "base/cardlib/spare/directories.h"
#include "base/cardlib/spare/handshake.h"
#include "base/cardlib/spare/key_access.h"
#include "base/cardlib/spare/pin_policy.h"
#include "base/cardlib/spare/role_texts.h"
#include "tests/base/cardlib/test_cards.h"
#include "tests/card/test_keys.h"
#include "tests/crypto/openssl.h"

namespace {

using operation = std::function<BKMD_RESULT(BKMD_CARD_DATA&)>;
// Leaves the card open, so that one call can run on several. It captures by reference: what it
// names must live as long as the row, and is evaluated anew at each run.
#define CALL(function, ...) operation([&](BKMD_CARD_DATA& c) { return function(c, __VA_ARGS__); })

} // namespace

TEST(SpareCommands, HaveTheirBytesAndAreSecuredWhereTheyMustBe)
{
    constexpr bool secured = true, plain = false, old = true;
    const Bytes value = Hex("AABB"), further(24, 0x24);
    // The last argument of BKMD_WritePinPolicy chooses the parts to write, and the others go out
    // as zeros: 5 = 1 + 4 sends 010203 00 05, and 2 sends 000000 04 00.
    const BKMD_PIN_POLICY policy = {{1, 2, 3}, 4, 5};
    const BKMD_KEY_PARAMS key = MakeKeyParams(7, 1, 0, false);
    // Two rows share this block and need their order. The first sends it as eight zeros and gets
    // back the 11s that the second sends. The failing runs in between must not change it.
    BKMD_SM_BLOCK block{};
    BKMD_TLV_LIST list;
    const CCardContext any;
    BKMD_TlvListInit(any, list);
    ASSERT_EQ(kOk,
              BKMD_TlvListAdd(any, &list, 0x01, 9, value.data(), 2) | BKMD_TlvListAdd(any, &list, 0x04, 0, nullptr, 0));

    // The first row holds both entries of the list, 01 09 02 AABB and 04 00 00, with five and
    // three bytes, hence 08 as the length.
    const struct
    {
        operation run;
        std::string command;
        bool secured;
        bool old = false;
        std::string data{}; // of the answer
    } rows[] = {
        {CALL(BKMD_PutDataList, &list), "B01A020008 010902AABB 040000", secured},
        {CALL(BKMD_PutData, 0x40, value.data(), 2, false, 1), "B01A010105 400102AABB", secured},
        {CALL(BKMD_WriteConfigWord, value.data(), 2), "B01A010005 800002AABB", secured},
        {CALL(BKMD_WritePinPolicy, 2, policy, 5), "B02C020505 010203 00 05", secured},
        {CALL(BKMD_WritePinPolicy, 2, policy, 2), "B02C020205 000000 04 00", secured},
        {CALL(BKMD_SecureDataExchange, 3, block, nullptr, false), "B02A030008" + Repeat("00", 8), secured, !old,
         Repeat("11", 8)},
        {CALL(BKMD_SecureDataExchange, 3, block, further.data(), true), "B02A030020" + Repeat("11", 8) + Text(further),
         secured, !old, Repeat("22", 8)},
        {CALL(BKMD_SecureDataControl, 3, false), "B02A030100", secured},
        {CALL(BKMD_SecureDataControl, 3, true), "B02A030200", secured},
        {CALL(BKMD_SetKeyAccess, key, 1), "B07E070102 0200", secured},
        {CALL(BKMD_SetKeyAccess, key, 2), "B07E070202 0006", secured},
        {BKMD_EraseFiles, "B01C00FF00", secured},
        {BKMD_EraseFiles, "B0AC0000", plain, old},
        {BKMD_RemoveContainers, "B01C01FF00", secured},
        {CALL(BKMD_CreateDirectory, "dir", 0x3D), "B0A0000109" + Name("dir") + "3D", plain},
        {CALL(BKMD_DeleteDirectory, "dir"), "B0A8000208" + Name("dir"), plain},
        {CALL(BKMD_CancelDesChallenge, 2), "B022020100", plain},
        {CALL(BKMD_SendSMClose, 1, 2, 9), "B054010209 000000", plain},
        {BKMD_CloseSMVariant, "B0540100", plain},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.command);
        CScriptedCard card({row.data + "9000", "6F00"});
        card.LoadStaticInfo(row.old);
        EXPECT_EQ(kOk, row.run(card));
        EXPECT_EQ(Tidy({row.command}), card.TakeSent());
        EXPECT_EQ(SCARD_E_UNEXPECTED, row.run(card));
        card.secureMessaging = {};
        // Without secure messaging, a secured command is refused before it is sent. A plain one is
        // sent, but the script has no third answer, which shows as a failure of the reader.
        EXPECT_EQ(row.secured ? SCARD_E_INVALID_VALUE : kReaderFailure, row.run(card));
    }
}

TEST(SpareCommands, RefuseWhatTheyCannotSend)
{
    const Bytes value(240);
    BKMD_SM_BLOCK block{};
    BKMD_TLV_LIST full{};
    CScriptedCard card;
    card.LoadStaticInfo(true);
    // An entry takes three bytes besides its value, and the list holds 242. After 200 + 3 = 203,
    // another 37 + 3 would make 243 and are refused, while 36 + 3 just fit.
    EXPECT_EQ(SCARD_E_INVALID_VALUE, BKMD_TlvListAdd(card, &full, 0x03, 0, value.data(), 240));
    EXPECT_EQ(kOk, BKMD_TlvListAdd(card, &full, 0x03, 0, value.data(), 200));
    // One byte would fit, so it is 0x06 that is refused.
    EXPECT_EQ(SCARD_E_INVALID_VALUE, BKMD_TlvListAdd(card, &full, 0x06, 0, value.data(), 1));
    EXPECT_EQ(SCARD_E_INVALID_VALUE, BKMD_TlvListAdd(card, &full, 0x04, 0, value.data(), 37));
    EXPECT_EQ(kOk, BKMD_TlvListAdd(card, &full, 0x04, 0, value.data(), 36));

    // On the old applet, the secure data commands and the known features give SCARD_E_UNEXPECTED.
    // A name that is no feature at all, such as PINPADS, gives SCARD_E_INVALID_VALUE.
    const std::pair<operation, BKMD_RESULT> rows[] = {
        {CALL(BKMD_PutDataList, &full), SCARD_E_INVALID_VALUE},
        {CALL(BKMD_PutData, 1, value.data(), 237, true, 0), SCARD_E_INVALID_VALUE},
        {CALL(BKMD_WriteConfigWord, value.data(), 3), SCARD_E_INVALID_VALUE},
        {CALL(BKMD_WritePinPolicy, 0, {{}, 0x10, 0}, 2), SCARD_E_INVALID_VALUE},
        {CALL(BKMD_SecureDataExchange, 0, block, nullptr, false), SCARD_E_UNEXPECTED},
        {CALL(BKMD_SecureDataControl, 0, false), SCARD_E_UNEXPECTED},
        {CALL(BKMD_SetKeyAccess, {}, 4), SCARD_E_INVALID_VALUE},
        {CALL(BKMD_DeleteDirectory, nullptr), SCARD_E_INVALID_VALUE},
        {CALL(BKMD_CancelDesChallenge, 3), SCARD_E_INVALID_VALUE},
        {CALL(BKMD_CancelDesChallenge, 0), SCARD_E_INVALID_PARAMETER},
        {CALL(BKMD_GetDesChallenge, 8, 0, block.data(), 7), SCARD_E_INSUFFICIENT_BUFFER},
        {CALL(BKMD_QueryFeature, L"PINPAD"), SCARD_E_UNEXPECTED},
        {CALL(BKMD_QueryFeature, L"EXTERNAL_PIN_CARD"), SCARD_E_UNEXPECTED},
        {CALL(BKMD_QueryFeature, L"SKI"), SCARD_E_UNEXPECTED},
        {CALL(BKMD_QueryFeature, L"PINPADS"), SCARD_E_INVALID_VALUE},
    };
    for (const auto& row : rows)
        EXPECT_EQ(row.second, row.first(card)) << "row " << &row - rows;
    EXPECT_EQ(Lines{}, card.TakeSent());

    // The first two answers serve the queries, and 6986 does not make a feature missing. 6A81 and
    // 6985 are for the exchanges and become different errors.
    CScriptedCard newer({StaticInfo(false, "04"), "6986", "6A81", "6985"});
    EXPECT_EQ(kOk, BKMD_QueryFeature(newer, L"PINPAD"));
    EXPECT_EQ(kOk, BKMD_QueryFeature(newer, L"EXTERNAL_PIN_CARD"));
    EXPECT_EQ(SCARD_E_NO_FILE, BKMD_SecureDataExchange(newer, 0, block, nullptr, false));
    EXPECT_EQ(SCARD_W_SECURITY_VIOLATION, BKMD_SecureDataExchange(newer, 0, block, nullptr, false));
}

TEST(Context, CanBeSetUpAndChangedByHand)
{
    CCardContext card;
    ASSERT_EQ(kOk, BKMD_CardInitStructNoProtocol(card, 5, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr));
    EXPECT_EQ(SCARD_E_INVALID_VALUE, BKMD_CheckAppletSelection(card));

    bool changed = false;
    EXPECT_EQ(SCARD_E_INVALID_PARAMETER, BKMD_CardUpdateStruct(card, 6, malloc, nullptr, free, changed));
    EXPECT_TRUE(changed);
    EXPECT_EQ(kOk, BKMD_CardUpdateStruct(
                       card, 6, [](size_t) -> void* { return nullptr; }, realloc, free, changed));
    EXPECT_FALSE(changed);
    // Null shows that the function just set is in use, as it returns nothing else.
    EXPECT_EQ(nullptr, BKMD_Alloc(card, 1));

    const Bytes data(513);
    EXPECT_EQ(SCARD_E_INVALID_VALUE, BKMD_Transport_InjectResponse(card, data.data(), 513, 0x90, 0x00));
    EXPECT_EQ(kOk, BKMD_Transport_InjectResponse(card, data.data(), 512, 0x90, 0x00));
    // 512 bytes are the most, and the two of the status make 514.
    EXPECT_EQ(kOk, BKMD_Transport_CheckStatus(card.transport, 514));
}

TEST(Properties, ChangeTheirOwnBitsOnly)
{
    const struct
    {
        bool ofPin;
        uint32_t property;
        uint64_t largest;
        // The bits of the property among all bytes, in hex: 0000F0 is the upper half of the third
        // byte, which holds values up to 15.
        const char* bits;
    } rows[] = {
        {true, 0, 1, "000200"}, {true, 1, 1, "000100"}, {true, 2, 15, "0000F0"}, {true, 3, 15, "00000F"},
        {true, 4, 1, "000400"}, {true, 5, 1, "000800"}, {true, 6, 1, "001000"},  {true, 7, 255, "FF0000"},
        {false, 0, 1, "0008"},  {false, 1, 7, "0007"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.bits);
        CCardContext card;
        card.info.pinCount = 1;
        uint8_t* bytes = row.ofPin ? card.info.pins[0].policy : card.info.configWord;
        // Flags are passed in two bytes, numbers in eight.
        const size_t length = row.ofPin ? 3 : 2, size = row.largest == 1 ? 2 : 8;
        const auto set = [&](uint64_t value, size_t given) {
            return (row.ofPin ? BKMD_SetPinPolicy : BKMD_SetConfigFlags)(bytes, length, row.property, &value, given);
        };
        EXPECT_EQ(SCARD_E_INVALID_VALUE, set(1, 4));
        // For a flag, 2 counts as set. A number above its range is refused, such as 16 for four
        // bits, since it would spill into the bits of other properties.
        EXPECT_EQ(size == 2 ? 0 : SCARD_E_INVALID_VALUE, set(row.largest + 1, size));
        EXPECT_EQ(kOk, set(row.largest, size));
        EXPECT_EQ(row.bits, ToHexText(bytes, length));

        // With all bits set, a getter that let in its neighbours' bits would return more than the
        // largest value.
        memset(bytes, 0xFF, length);
        uint64_t value = 0;
        const auto get = [&](size_t& room) {
            return row.ofPin ? BKMD_GetPinPolicy(card.info, 0, row.property, &value, &room)
                             : BKMD_GetConfigFlags(card, card.info, row.property, &value, &room);
        };
        size_t room = size - 1;
        EXPECT_EQ(SCARD_E_INVALID_VALUE, get(room));
        EXPECT_EQ(kOk, get(room = 8));
        EXPECT_EQ(std::make_pair(row.largest, size), std::make_pair(value, room));
        EXPECT_EQ(kOk, set(0, size));
        // Clearing the property must leave the others set: 0000F0 turns FFFFFF into FFFF0F, and
        // the XOR with the mask gives FF everywhere.
        for (size_t i = 0; i < length; ++i)
            EXPECT_EQ(0xFF, bytes[i] ^ Hex(row.bits)[i]);
        EXPECT_EQ(SCARD_E_INVALID_VALUE, BKMD_GetPinPolicy(card.info, 1, 0, &value, &room));
        EXPECT_EQ(SCARD_E_INVALID_VALUE, BKMD_GetPinPolicy(card.info, 0, 8, &value, &room));
    }
}

TEST(RoleTexts, GoByWhoAdministersTheUser)
{
    // The user's PIN is administered by itself, by the DES key and by the owner PIN of role 0x10.
    CScriptedCard card({"0001010200000C080000 0303020D 03030800 01020400 03031000 03010400 9000", "6986"});
    ASSERT_EQ(kOk, BKMD_GetInfo(card, &card.info, BK_MD_INFO_TYPE_STATIC_INFO));
    EXPECT_EQ(3, BKMD_FindAdminPinIndex(card));
    // Role 0x10 is called admin because its PIN administers the user's, while role 8, which
    // doesn't, is called user.
    const std::tuple<uint32_t, uint32_t, const char*> rows[] = {{2, 1, "user(PIN)"}, {4, 1, "admin(PIN)"},
                                                                {4, 2, "admin"},     {0x10, 1, "admin(PIN)"},
                                                                {8, 1, "user"},      {2, 2, "user"}};
    for (const auto& [role, kind, name] : rows)
        EXPECT_STREQ(name, BKMD_GetRoleName(card, role, kind));
    // The user's 0x0D has the bits 0, 2 and 3, but a PIN does not count as administrator of
    // itself. Numbers past the bits of the byte must give false, too.
    for (size_t admin = 0; admin < 40; ++admin)
        EXPECT_EQ(admin == 2 || admin == 3, BKMD_IsAdminOf(card.info, admin, 0)) << admin;
    EXPECT_FALSE(BKMD_IsAdminOf(card.info, 2, 200));
    // Bits 0 and 2 are the PIN itself and the DES key, so no other PIN is left to be the
    // administrator.
    card.info.pins[0].administeringPins = 0x05;
    EXPECT_EQ(-1, BKMD_FindAdminPinIndex(card));
}

TEST(DesChallenge, AuthenticatesTheAdministrator)
{
    CConnectedCard card;
    constexpr uint32_t kAliasOfTheKey = 0x08;
    BKMD_SM_BLOCK block;
    EXPECT_EQ(SCARD_E_INVALID_PARAMETER, BKMD_GetDesChallenge(card, BK_MD_ROLE_ADMIN, 0, block.data(), 8));
    EXPECT_EQ(SCARD_E_INVALID_VALUE, BKMD_GetDesChallenge(card, 0x40, 0, block.data(), 8));
    // The challenge is asked for by the alias 0x08, while the login below names the
    // administrator's role; the chip takes both for the same key.
    ASSERT_EQ(kOk, BKMD_GetDesChallenge(card, kAliasOfTheKey, 0, block.data(), 8));

    // Triple DES, step by step.
    const Bytes key = test_keys::administrator();
    size_t length = block.size();
    EXPECT_EQ(kOk, BKMD_DES_SingleEcb(key.data(), 8, block.data(), &length, true));
    EXPECT_EQ(kOk, BKMD_DES_SingleEcb(key.data() + 8, 8, block.data(), &length, false));
    EXPECT_EQ(kOk, BKMD_DES_SingleCbc(key.data() + 16, 8, block.data(), &length, nullptr, 0, true));
    EXPECT_EQ(SCARD_E_UNEXPECTED, BKMD_DES_SingleEcb(key.data(), 16, block.data(), &length, true));
    EXPECT_EQ(kOk, BKMD_Authenticate(card, BK_MD_ROLE_ADMIN, BKMD_AUTHENTICATION_DESKEY, block.data(), 8, nullptr,
                                     nullptr, false));
    EXPECT_EQ(BK_MD_ROLE_ADMIN, card.chip.pins().roles());
}

TEST(OnePassHandshake, ComputesWhatOpensslComputes)
{
    const COpenssl openssl;
    const auto encipher = [&](const Bytes& key, const Bytes& data, const Bytes& iv = Bytes(8)) {
        openssl.WriteFile("in", data);
        openssl.Run("enc -des-ede-cbc -nopad -in in -out out -K " + Text(key) + " -iv " + Text(iv));
        return openssl.ReadFile("out");
    };
    // The last block of CBC depends on all blocks before it, and so serves as MAC and as
    // cryptogram.
    const auto lastBlock = [](const Bytes& bytes) { return slice(bytes, bytes.size() - 8, 8); };
    const Bytes key = MakeNoise(16, 1), host = Hex("A1A2A3A4A5A6A7A8"), card = Hex("C1C2C3C4C5C6C7C8");
    const Bytes padding = Hex("8000000000000000");
    // The parts are the second half of the card's challenge, the first of the host's, the first of
    // the card's and the second of the host's. The last byte of the first part, C8, gives way to
    // the purpose: 82 for encryption, 81 for the MAC.
    const Bytes encryptionKey = encipher(key, Hex("C5C6C782 A1A2A3A4 C1C2C3C4 A5A6A7A8"));
    const Bytes macKey = encipher(key, Hex("C5C6C781 A1A2A3A4 C1C2C3C4 A5A6A7A8"));
    const Bytes hostCryptogram = lastBlock(encipher(encryptionKey, card + host + padding));
    Bytes answer = lastBlock(encipher(encryptionKey, host + card + padding)) + Hex("9000");

    for (bool repeat : {false, true}) {
        CTestKeys keys;
        BKMD_SM_CONTEXT context;
        keys.Bind(context);
        EXPECT_EQ(SCARD_E_UNEXPECTED, BKMD_SM_LoadKey(&context, "own", key.data(), 8));
        ASSERT_EQ(kOk,
                  BKMD_SM_LoadKey(&context, "own", key.data(), 16) | BKMD_SM_Begin(&context, "own", 0x07, 0, 0x11));
        uint8_t command[37];
        size_t length = 13;
        EXPECT_EQ(kOk, BKMD_SM_BuildChallengeRequest(&context, command, &length));
        EXPECT_EQ("B050000008", ToHexText(command, length));
        // 36 bytes are refused even in the round whose command has only 5 + 24 = 29, as the room
        // must do for the longest, 5 + 32 = 37.
        EXPECT_EQ(SCARD_E_INVALID_VALUE,
                  BKMD_SM_BuildOnePassAuthCommand(&context, card.data(), 8, command, &(length = 36), repeat));
        ASSERT_EQ(kOk, BKMD_SM_BuildOnePassAuthCommandWithChallenge(&context, host.data(), 8, card.data(), 8, command,
                                                                    &(length = 37), repeat));
        const Bytes data = host + hostCryptogram + (repeat ? card : Bytes());
        // The MAC covers the header as it is before securing: class B0, and a length without the
        // MAC, 10 rather than 18. Three bytes of padding fill 5 + 16 or 5 + 24 up to whole blocks,
        // and the host cryptogram is the start value.
        const Bytes mac = lastBlock(
            encipher(macKey, Hex(repeat ? "B052110718" : "B052110710") + data + Hex("800000"), hostCryptogram));
        EXPECT_EQ(Hex(repeat ? "B452110720" : "B452110718") + data + mac, Bytes(command, command + length));

        BKMD_SM_BLOCK cryptogram{};
        EXPECT_EQ(kOk, BKMD_SM_ComputeCardCryptogram(&context, cryptogram));
        EXPECT_EQ(slice(answer, 0, 8), Bytes(cryptogram.begin(), cryptogram.end()));
        // The cryptogram alone is not enough, the two status bytes must follow it.
        EXPECT_EQ(SCARD_E_INVALID_VALUE, BKMD_SM_VerifyCardCryptogram(&context, answer.data(), 8));
        // Spoils one bit in the second round only, and after the comparison above, which needs the
        // answer intact.
        answer[7] ^= repeat;
        EXPECT_EQ(repeat ? SCARD_E_CARD_UNSUPPORTED : 0, BKMD_SM_VerifyCardCryptogram(&context, answer.data(), 10));
        BKMD_CryptoSWProviderRelease(&keys, &context);
        EXPECT_EQ(SCARD_E_INVALID_VALUE, BKMD_SM_End(&context));
    }
}
