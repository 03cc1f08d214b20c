/// Which commands each operation sends: how many, and to the byte.
#include "tests/ias/connected_applet.h"

#include <functional>
#include <gtest/gtest.h>

namespace {

using Texts = std::vector<std::string>;

// PINs travel as their characters, so this one shows up as 31323334 in the expected commands and
// kPuk as 35363738.
constexpr uint8_t kPin[] = {'1', '2', '3', '4'};
constexpr uint8_t kPuk[] = {'5', '6', '7', '8'};
// Serves as the input for the session PIN, and is recognisable in the commands as
// 0102030405060708.
constexpr uint8_t kEight[] = {1, 2, 3, 4, 5, 6, 7, 8};

// Counts are given in whole repetitions, two hex digits being one byte: repeat("66", 220) stands
// for 220 bytes. A count of 0 or less gives an empty text.
std::string repeat(const char* text, int count)
{
    std::string result;
    while (count-- > 0)
        result += text;
    return result;
}

// Makes a key 0x41 for signatures in which each listed value is the two bytes 01 02. With two
// values the template is 3 + 4 + 4 + 4 = 15 bytes, the 0F in the RSA import, and its own header
// makes the command data 18 bytes, 12 in hex. An empty list gives a key without values, which the
// refusals below need.
template <typename Key>
Key makeKey(std::initializer_list<uint32_t> values)
{
    Key key;
    key.set_byte(kObjectReference, 0x41);
    key.set_int(kKeyPurpose, kPurposeSignatureKey);
    for (uint32_t value : values)
        key.set_bytes(value, "\1\2", 2);
    return key;
}

c_ias_applet_key_rsa rsaKey() { return makeKey<c_ias_applet_key_rsa>({kRsaModulus, kRsaPublicExponent}); }
// The private value is there so that the two EC imports differ. With it the template has 19 bytes
// (13 in hex); without it tag C7 and its 4 bytes are gone, which leaves 15 (0F).
c_ias_applet_key_ecc eccKey() { return makeKey<c_ias_applet_key_ecc>({kEccP, kEccPrivateValue, kEccPublicPoint}); }

// Ends up as B6 06 80 01 42 83 01 41: the algorithm under tag 80 and the key under tag 83.
c_ias_crt_dst signatureTemplate()
{
    c_ias_crt_dst crt;
    crt.set_byte(kCrtAlgorithm, 0x42);
    crt.set_byte(kCrtKeyReference, 0x41);
    return crt;
}

// A call also checks what it got back and returns false if that is wrong, so one result covers
// both the operation and its outputs. The commands are expected in this order. Commands beyond the
// listed answers have to succeed too, as the rows without any answers show.
struct Operation
{
    const char* what;
    std::function<bool(c_ias_applet&)> call;
    Texts commands;
    Texts answers = {};
};

// The commands are complete, with header, length and data, so a changed parameter byte shows just
// as much as an additional command.
const Operation kOperations[] = {
    {"select a file", [](auto& a) { return a.select_file(0x3F00); }, {"00A4000C023F00"}},
    {"select with parameters",
     [](auto& a) {
         c_ias_fcp fcp;
         uint16_t size = 0;
         // Asking for the parameters turns the fourth byte from 0C into 04 and adds a final 00 for
         // the answer. In the answer 62 04 81 02 00 06 tag 81 holds the size, 6.
         return a.select_file(0x0002, &fcp) && fcp.get_u16(kFcpSize, &size) && size == 6;
     },
     {"00A4000402000200"},
     {"6204810200069000"}},
    {"select in a directory", [](auto& a) { return a.select_file_df(0x0004); }, {"00A4020C020004"}},
    {"select by name", [](auto& a) { return a.select_file_name("mscp\0\0\0\0", 8); }, {"00A4040C086D73637000000000"}},
    {"select by path", [](auto& a) { return a.select_file_path("\2\2\0\4", 4); }, {"00A4080C0402020004"}},
    {"create a file",
     [](auto& a) {
         c_ias_fcp fcp;
         // The identifier is written in two bytes, 10 as 000A, inside the template 62.
         fcp.set_u16(kFcpIdentifier, 10);
         return a.create_file(fcp);
     },
     {"00E000000662048302000A"}},
    {"delete the current file", [](auto& a) { return a.delete_file(0); }, {"00E40000"}},
    {"delete another file", [](auto& a) { return a.delete_file(10); }, {"00A4000C02000A", "00E40000"}},
    {"read",
     [](auto& a) {
         CBuffer out;
         // The offset sits in the two parameter bytes and the 3 at the end is the length. The
         // status 9000 is not part of the data, hence 3 bytes and not 5.
         return a.read_binary(0x0102, 3, out) && out.GetLength() == 3;
     },
     {"00B0010203"},
     {"0102039000"}},
    {"read nothing",
     [](auto& a) {
         CBuffer out;
         // This succeeds without a command. A length byte of 0 would ask the card for as much as
         // it can give, not for nothing.
         return a.read_binary(0, 0, out);
     },
     {}},
    {"read in pieces, and beyond what a short offset reaches",
     [](auto& a) {
         CBuffer out;
         // The first command takes 220 bytes (DC). The rest starts at 0x7FFF + 220 = 0x80DB, which
         // no longer fits into the 15 bits of a short offset, so B1 carries it as data under tag
         // 54. That answer comes wrapped in tag 53, which has to be removed for the last byte, at
         // index 221, to be 0x77.
         return a.read_binary(0x7FFF, 222, out) && out.GetLength() == 222 && out.GetData()[221] == 0x77;
     },
     {"00B07FFFDC", "00B1000004540280DB02"},
     {repeat("66", 220) + "9000", "530277779000"}},
    {"write", [](auto& a) { return a.update_binary(4, 2, "\1\2"); }, {"00D60004020102"}},
    {"write far behind", [](auto& a) { return a.update_binary(0x8001, 2, "\1\2"); }, {"00D70000085402800153020102"}},
    {"read a data object",
     [](auto& a) {
         c_ias_data_eeprom_info info;
         return a.get_data(info);
     },
     {"00CADF3500"},
     {"DF3502BB809000"}},
    {"read the serial number once",
     [](auto& a) {
         c_ias_data_cplc cplc;
         uint8_t serial[8];
         // The serial number is taken from the object that was just read, without a second
         // command. It follows the first ten bytes of the content, so it starts with 60 and ends
         // with 01.
         return a.get_data(cplc) && a.get_card_serial(serial) && serial[0] == 0x60 && serial[7] == 0x01;
     },
     {"00CA9F7F00"},
     {"9F7F2A000100020003709004006031000000010001" + repeat("00", 24) + "9000"}},
    {"read a PIN object",
     [](auto& a) {
         c_ias_applet_pin pin;
         uint8_t length = 0;
         // The reference has to be set before the read, because the request is built from it: FF21
         // 03 83 01 81. Tag 95 of the answer then gives the length, 10 in hex, which is 16.
         return pin.set_byte(kObjectReference, 0x81) && a.get_data(pin) && pin.get_byte(kPinLength, &length) &&
                length == 16;
     },
     {"00CB00FF06FF210383018100"},
     {"FF21068301819501109000"}},
    {"read the public part of a key",
     [](auto& a) {
         // The key holds values already, yet the request names only its reference, 83 01 41.
         auto key = rsaKey();
         return a.get_data(key) && key.has(kRsaModulus);
     },
     {"00CB00FF06FF250383014100"},
     {"FF2506830141C001FF9000"}},
    {"write keys of the mutual authentication",
     [](auto& a) {
         c_ias_applet_key_aes key;
         // The template names key set 1 and has 3 + 2 + 16 = 21 bytes (15 in hex). With its three
         // bytes of header that makes 24, the 18 in the command.
         key.set_byte(kObjectReference, 1);
         key.set_bytes(kAesMacKey, "0123456789ABCDEF", 16);
         return a.put_data(key);
     },
     {"00DB00FF18FF2315830101C01030313233343536373839414243444546"}},
    {"import an RSA key",
     [](auto& a) { return a.put_data_update(rsaKey()); },
     {"00DB00FF12FF250F83014184020515C0020102C1020102"}},
    {"import an EC key",
     [](auto& a) { return a.put_data_update(eccKey(), true); },
     {"00DB00FF16FF261383014184020515C1020102C7020102C8020102"}},
    {"import its public part",
     [](auto& a) { return a.put_data_update(eccKey(), false); },
     {"00DB00FF12FF260F83014184020515C1020102C8020102"}},
    {"change the size of a key",
     [](auto& a) { return a.resize(rsaKey(), 2048); },
     {"00DB00FF0EFF250B83014184020515C7020800"}},
    {"invalidate a key", [](auto& a) { return a.invalidate(eccKey()); }, {"00DB00FF0AFF260783014184020515"}},
    {"generate a key pair",
     [](auto& a) { return a.generate_key_pair(makeKey<c_ias_applet_key_rsa>({kRsaPublicExponent})); },
     {"004700000EFF250B83014184020515C1020102"}},
    {"choose a key", [](auto& a) { return a.mse_set(signatureTemplate()); }, {"002241B606800142830141"}},
    {"give a hash", [](auto& a) { return a.pso_hash_set("\1\2", 2); }, {"002A90A00490020102"}},
    {"give a long hash",
     [](auto& a) { return a.pso_hash_set(std::string(200, '\1').data(), 200); },
     {"002A90A0CA90C8" + repeat("01", 200)}},
    {"sign",
     [](auto& a) {
         // Has just room for the signature AA BB. The status bytes behind it must not be written
         // here.
         uint8_t signature[2];
         return a.pso_sign(signature, 2) && signature[1] == 0xBB;
     },
     {"002A9E9A00"},
     {"AABB9000"}},
    {"decipher in links",
     [](auto& a) {
         uint8_t plain[2];
         uint64_t length = 0;
         // The card wants one byte, 81, in front of the 256 bytes, and 257 don't fit into one
         // command. The first link has 220 (81 and 219 bytes) and class 10, which says that more
         // follows; the second has the other 37 (25 in hex). Only the last answer holds plain
         // text, here the single byte AA.
         return a.pso_decipher_rsa(std::string(256, '\2').data(), 256, plain, &length, 2) && length == 1;
     },
     {"102A8086DC81" + repeat("02", 219), "002A808625" + repeat("02", 37) + "00"},
     {"9000", "AA9000"}},
    {"verify a PIN", [](auto& a) { return a.pin_verify(0x81, kPin, 4); }, {"002000810431323334"}},
    {"ask for its state",
     [](auto& a) {
         // Starts out as true, so that the answer has to be written and isn't just left alone.
         bool verified = true;
         uint8_t tries = 0;
         // 63C2 means "not verified, 2 tries left". To this question that is an answer and not a
         // failure: the call succeeds and leaves no error behind.
         return a.pin_verify_status(0x81, &verified, &tries) && !verified && tries == 2 && a.get_last_error() == 0;
     },
     {"0020008100"},
     {"63C2"}},
    {"take it back", [](auto& a) { return a.pin_unverify(0x81); }, {"0020FF81"}},
    {"change it", [](auto& a) { return a.pin_change(0x81, kPin, 4, kPuk, 4); }, {"00240081083132333435363738"}},
    {"unblock it", [](auto& a) { return a.pin_unblock(0x81, kPuk, 4, kPin, 4); }, {"002C0081083536373831323334"}},
    {"unblock it as administrator",
     [](auto& a) { return a.pin_unblock_ms_ext_auth(0x81, kPin, 4); },
     {"002C10810431323334"}},
    {"make a session PIN",
     [](auto& a) {
         uint8_t pin[8];
         // The three steps depend on each other. The second returns the eight bytes 11 to 18, and
         // the third has to send exactly these.
         return a.pin_session_verify_init(0x81, kEight) && a.pin_session_verify_final(0x81, kEight, pin) &&
                a.pin_session_verify(0x81, pin, sizeof pin);
     },
     {"0020FB81080102030405060708", "0020FD8108010203040506070808", "0020FE81081112131415161718"},
     {"9000", "11121314151617189000"}},
    {"random numbers",
     [](auto& a) {
         uint8_t random[8];
         // Eight bytes are asked for because the array has eight; the function sees its size.
         return a.gen_random(random) && random[7] == 0x18;
     },
     {"0084000108"},
     {"11121314151617189000"}},
    {"authenticate the administrator",
     [](auto& a) { return a.ms_3des3_authenticate_key(test_keys::administrator().data(), 24); },
     {"0084000008", "0082003108650198BDAD8918C9"},
     {"01020304050607089000"}},
    {"take that back", [](auto& a) { return a.ms_3des3_authenticate_reset(); }, {"0082FF31"}},
    {"ask whether the administrator is authenticated",
     [](auto& a) {
         bool authenticated = false;
         // Here success itself is the answer: the card's 9000 means that the administrator is
         // authenticated.
         return a.ms_3des3_authenticate_status(&authenticated) && authenticated;
     },
     {"0082003100"}},
    {"ask for a session",
     [](auto& a) {
         bool authenticated = true;
         // 6300 is a no, not an error, so the call succeeds and only the flag changes.
         return a.mutual_authenticate_status(&authenticated) && !authenticated;
     },
     {"0082000000"},
     {"6300"}},
    {"which applet is selected",
     [](auto& a) {
         uint16_t resets = 0;
         uint16_t selects = 0;
         uint8_t identifier[16];
         uint64_t length = 0;
         // The content is 0001, 0002 and then the identifier. Seven bytes less the two counters
         // leave 3 for A00000, well below the 16 that would fit.
         return a.get_reset_select_info(&resets, &selects, identifier, sizeof identifier, &length) && resets == 1 &&
                selects == 2 && length == 3;
     },
     {"00CADF3800"},
     {"DF380700010002A000009000"}},
};

} // namespace

TEST(IasCommands, EachOperationSendsWhatItNeedsAndNoMore)
{
    for (const Operation& operation : kOperations) {
        SCOPED_TRACE(operation.what);
        // Each operation gets a new card and applet, so no knowledge or error is carried over from
        // the row before.
        const auto card = std::make_shared<ScriptedCard>();
        card->answers = operation.answers;
        ConnectedApplet on(card);
        // Errors are printed in hex, as card errors are usually written.
        EXPECT_TRUE(operation.call(on.applet)) << std::hex << on.applet.get_last_error();
        // The lists are compared as a whole, so a missing, additional or reordered command fails
        // as well. Connecting must not send anything either.
        EXPECT_EQ(operation.commands, card->commands);
    }
}

TEST(IasCommands, RefuseBadArgumentsBeforeTheCardSeesThem)
{
    bool flag = false;
    // Large enough for all lengths passed below, so that a missing check would send something and
    // fail the test rather than read beyond the buffer.
    uint8_t buffer[512] = {};
    uint64_t length = 0;
    // Several rows sit right at a limit: a hash of 256 bytes no longer fits a length byte that
    // ends at 255, a response of 7 bytes is one short of 8, and 0xFFFF + 2 goes beyond what two
    // bytes can address.
    const struct
    {
        const char* what;
        std::function<bool(c_ias_applet&)> call;
        // The refusals aren't all alike. Callers can tell a bad length from a wrong response, a
        // key without values or an unknown key set.
        unsigned long error;
    } rows[] = {
        {"no PIN would ask whether it is verified", [&](auto& a) { return a.pin_verify(0x81, nullptr, 0); },
         kScardInvalidValue},
        {"no new PIN", [&](auto& a) { return a.pin_change(0x81, kPin, 4, kPin, 0); }, kScardInvalidValue},
        {"no PIN of users", [&](auto& a) { return a.pin_verify_status(0x80, &flag); }, kScardInvalidValue},
        {"no hash", [&](auto& a) { return a.pso_hash_set(buffer, 0); }, kScardInvalidValue},
        {"a hash too long for its length byte", [&](auto& a) { return a.pso_hash_set(buffer, 256); },
         kScardInvalidValue},
        {"no RSA block", [&](auto& a) { return a.pso_decipher_rsa(buffer, 127, buffer, &length, 512); },
         kScardInvalidValue},
        {"a response too short", [&](auto& a) { return a.ms_3des3_authenticate(buffer, 7); }, kScardWrongChv},
        {"two keys, not three", [&](auto& a) { return a.ms_3des3_authenticate_key(buffer, 16); }, kScardInvalidValue},
        {"no key values would delete the key",
         [&](auto& a) { return a.put_data_update(makeKey<c_ias_applet_key_rsa>({})); }, kNteBadKeysetParam},
        {"a write behind the largest file", [&](auto& a) { return a.update_binary(0xFFFF, 2, buffer); },
         kScardInvalidValue},
        {"no such key set", [&](auto& a) { return a.mutual_authenticate(4); }, kNteBadAlgId},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        const auto card = std::make_shared<ScriptedCard>();
        ConnectedApplet on(card);
        EXPECT_FALSE(row.call(on.applet));
        EXPECT_EQ(row.error, on.applet.get_last_error());
        // No status word may be left, since no card has answered.
        EXPECT_EQ(0, on.applet.get_last_sw());
        EXPECT_TRUE(card->commands.empty());
    }
}
