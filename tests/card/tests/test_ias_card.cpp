/// Conversations with the simulated card, in plain.
#include "common/bytes/hex_text.h"
#include "tests/card/ias_card.h"

#include <gtest/gtest.h>

#include <stdexcept>

namespace {

struct Exchange
{
    const char* what;
    const char* command;
    const char* answer;
};

constexpr Exchange kSelect{"select the applet", "00A4040C0AA0000000288010420200", "9000"};
constexpr Exchange kVerify{"verify the user PIN", "002000811031323334FFFFFFFFFFFFFFFFFFFFFFFF", "9000"};

void talk(SimulatedCard& card, std::initializer_list<Exchange> exchanges)
{
    for (const Exchange& exchange : exchanges) {
        SCOPED_TRACE(exchange.what);
        const Bytes answer = card.transmit(FromHexText(exchange.command));
        EXPECT_EQ(exchange.answer, ToHexText(answer.data(), answer.size()));
    }
}

} // namespace

TEST(IasCard, FilesObeyTheirRules)
{
    IasCard card({});
    talk(card,
         {
             {"nothing is selected", "00B0000006", "6D00"},
             kSelect,
             {"a file with its parameters", "00A4000402000200", "6214820101830200028C04433D3D00810200068A01059000"},
             {"read", "00B0000006", "0000000000009000"},
             {"the applet again, with the master file's", "00A404040AA000000028801042020000",
              "620C82013883023F008C03063D3D9000"},
             {"no file is selected now", "00B0000006", "6986"},
             {"a file", "00A4000C020002", "9000"},
             {"read more than there is", "00B0000408", "00006282"},
             {"read behind the end", "00B0000601", "6B00"},
             {"write without a PIN", "00D600000101", "6982"},
             kVerify,
             {"write", "00D600000101", "9000"},
             {"write beyond the end", "00D60005020101", "6A84"},
             {"never writable", "00A4000C020001", "9000"},
             {"never writable", "00D600000101", "6982"},
             {"a directory by its name", "00A4040C086D73637000000000", "9000"},
             {"create a file there", "00E000001662148201018302000A8C0443131300810201008A0105", "9000"},
             {"the same again", "00E000001662148201018302000A8C0443131300810201008A0105", "6A89"},
             {"by its path", "00A4080C040202000A", "9000"},
             {"delete it", "00E40000", "9000"},
             {"it is gone", "00A4020C02000A", "6A82"},
             {"another applet", "00A4040C05F053494D02", "9000"},
             {"which knows nothing", "00B0000006", "6D00"},
             kSelect,
             {"and the PIN is forgotten", "0020008100", "63C3"},
         });
}

TEST(IasCard, PinsCountTheirTries)
{
    IasCard card({});
    talk(card, {
                   kSelect,
                   {"no such PIN", "0020008500", "6A88"},
                   {"not yet verified", "0020008100", "63C3"},
                   {"wrong", "002000811039393939FFFFFFFFFFFFFFFFFFFFFFFF", "63C2"},
                   {"its object", "00CB00FF06FF210383018100",
                    "FF211E8301819001029101FF92010A930142950110960101C00103C10104C201109000"},
                   {"change it", "002400812031323334FFFFFFFFFFFFFFFFFFFFFFFF35363738FFFFFFFFFFFFFFFFFFFFFFFF", "9000"},
                   {"the old one", "002000811031323334FFFFFFFFFFFFFFFFFFFFFFFF", "63C2"},
                   {"again", "002000811031323334FFFFFFFFFFFFFFFFFFFFFFFF", "63C1"},
                   {"and again", "002000811031323334FFFFFFFFFFFFFFFFFFFFFFFF", "63C0"},
                   {"the right one is too late", "002000811035363738FFFFFFFFFFFFFFFFFFFFFFFF", "6983"},
                   {"unblock by the administrator's PIN",
                    "002C0081203132333435363738FFFFFFFFFFFFFFFF31323334FFFFFFFFFFFFFFFFFFFFFFFF", "9000"},
                   kVerify,
                   {"the administrator needs the key", "002C10811031323334FFFFFFFFFFFFFFFFFFFFFFFF", "6982"},
               });
}

TEST(IasCard, SessionPinStandsInForThePin)
{
    IasProfile profile;
    profile.firstRandom = test_keys::countUp(0x70, 8);
    IasCard card(profile);
    talk(card, {
                   kSelect,
                   {"nothing begun", "002000FC811031323334FFFFFFFFFFFFFFFFFFFFFFFF", "6700"},
                   {"entered too early", "0020FC811031323334FFFFFFFFFFFFFFFFFFFFFFFF", "6985"},
                   {"begin", "0020FB81080102030405060708", "9000"},
                   {"mistyped on the reader", "0020FC811039393939FFFFFFFFFFFFFFFFFFFFFFFF", "63C2"},
                   {"typed on the reader", "0020FC811031323334FFFFFFFFFFFFFFFFFFFFFFFF", "9000"},
                   {"mistyped again", "0020FC811039393939FFFFFFFFFFFFFFFFFFFFFFFF", "63C2"},
                   {"which counts", "0020FD8108010203040506070808", "6985"},
                   {"typed on the reader", "0020FC811031323334FFFFFFFFFFFFFFFFFFFFFFFF", "9000"},
                   {"which verifies nothing", "0020008100", "63C3"},
                   {"fetch it", "0020FD8108010203040506070808", "70717273747576779000"},
                   {"use it", "0020FE81087071727374757677", "9000"},
                   {"verified", "0020008100", "9000"},
                   {"spoil it", "0020FE81080000000000000000", "63C2"},
                   {"spoil it", "0020FE81080000000000000000", "63C1"},
                   {"spoil it", "0020FE81080000000000000000", "63C0"},
                   {"gone", "0020FE81087071727374757677", "63C0"},
               });
}

TEST(IasCard, LongAnswersAndCommandsComeInParts)
{
    IasCard card({});
    const std::string content = card.save();
    talk(card, {kSelect, {"another length", "00CA9F7F10", "6C2D"}, {"no length, no data", "00CA9F7F", "9000"}});

    Bytes certificate = card.transmit({0x00, 0xCA, 0x7F, 0x21, 0x00});
    ASSERT_EQ(258u, certificate.size());
    EXPECT_EQ(0x61, certificate[256]);
    const Bytes rest = card.transmit({0x00, 0xC0, 0x00, 0x00, certificate[257]});
    EXPECT_EQ(certificate[257] + 2u, rest.size());
    talk(card, {{"no more", "00C0000000", "6985"},
                {"first link", "102A90A0029001", "9000"},
                {"a link of another command", "10D60000020101", "6883"},
                {"first link", "102A90A0029001", "9000"},
                {"last link", "002A90A001AA", "9000"}});

    IasProfile t0;
    t0.t0 = true;
    IasCard older(t0);
    talk(older, {kSelect,
                 {"data must be fetched", "00CB00FF06FF2103830181", "6121"},
                 {"fetched", "00C0000021", "FF211E8301819001039101FF92010A930142950110960101C00103C10104C201109000"}});
}

TEST(IasCard, KeepsItsVersionCapacityAndKeySlots)
{
    IasProfile profile;
    EXPECT_FALSE(setProfileField(profile, "capacity", "10000"));
    EXPECT_FALSE(setProfileField(profile, "keySlots", "01131101"));
    ASSERT_TRUE(setProfileField(profile, "appletVersion", "4.4.0") && setProfileField(profile, "capacity", "10") &&
                setProfileField(profile, "keySlots", "01131101FF0222190105"));
    IasCard card({}, IasCard(profile).save());
    card.power(true);
    talk(card, {{"select", "00A4040C0AA0000000288010420200", "9000"},
                {"version", "00CA7F3000", "7F3010C00753696D43617264C105342E342E309000"},
                {"no room is left", "00CADF3500", "DF350200009000"},
                {"key information", "00A4000C020005", "9000"},
                {"its two slots", "00B000000B", "0201131101FF02221901059000"},
                {"a usual slot", "00CB00FF06FF250383014100", "6A88"}});
}

TEST(IasCard, ComesBackFromItsSavedState)
{
    IasProfile profile;
    setProfileField(profile, "edition", "LX");
    setProfileField(profile, "layout", "2");
    profile.pins.erase(0x83);
    IasCard card(profile);
    card.power(true);
    talk(card, {{"select", "00A4040C0AA0000000288010450200", "9000"},
                {"wrong PIN", "002000811039393939FFFFFFFFFFFFFFFFFFFFFFFF", "63C2"}});
    const std::string state = card.save();
    EXPECT_EQ(state, IasCard({}, state).save());

    const struct
    {
        const char* what;
        std::string text;
        const char* error;
    } rows[] = {
        {"another card", "simcard eid 1\n", "line 1"},
        {"an unknown name", "simcard ias 1\ncolour=00\n", "line 2: 'colour'"},
        {"no value", "simcard ias 1\nresets\n", "line 2: 'resets'"},
        {"half a byte", "simcard ias 1\nresets=000\n", "line 2: 'resets'"},
        {"a name twice", "simcard ias 1\nresets=0000\nresets=0000\n", "line 3: 'resets'"},
        {"a PIN cut short", "simcard ias 1\npin.81=FF21038301\n", "line 2: 'pin.81'"},
        {"a file of another size", "simcard ias 1\nfile.3F00.0002=620B820101830200028102000600\n", "line 2: 'file"},
        {"no files", "simcard ias 1\n", "file.3F00.FFFF"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        try {
            IasCard({}, row.text);
            ADD_FAILURE() << "accepted";
        } catch (const std::invalid_argument& error) {
            EXPECT_NE(std::string::npos, std::string(error.what()).find(row.error)) << error.what();
        }
    }
}

TEST(IasCard, FaultsStrikeOnceAtTheirCommand)
{
    IasCard card({});
    card.fault(CardFault::Status, 2, 0xB0, 0x6F00);
    card.fault(CardFault::Lost, 3, 0x20);
    talk(card, {kSelect,
                {"file", "00A4000C020002", "9000"},
                {"first read", "00B0000001", "009000"},
                {"second read", "00B0000001", "6F00"},
                {"third read", "00B0000001", "009000"},
                {"wrong PIN", "002000811039393939FFFFFFFFFFFFFFFFFFFFFFFF", "63C2"},
                {"status", "0020008100", "63C2"},
                {"lost, but done", "002000811039393939FFFFFFFFFFFFFFFFFFFFFFFF", ""},
                {"status", "0020008100", "63C1"}});

    card.fault(CardFault::Reset, 1);
    talk(card, {{"nothing selected any more", "00B0000001", "6D00"}});
    card.fault(CardFault::Remove, 1);
    talk(card, {{"gone", "00B0000001", ""}});
    EXPECT_TRUE(card.takeRemoval());
    EXPECT_FALSE(card.takeRemoval());
}
