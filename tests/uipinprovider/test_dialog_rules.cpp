// What the PIN dialog decides without its window: edits, complaints, texts and the language.
#include "uipinprovider/catalog_language.h"
#include "uipinprovider/entry_validation.h"
#include "uipinprovider/masked_entry.h"

#include <gtest/gtest.h>

#include <string>

namespace {

constexpr uint64_t kPin = UI_PIN_PP_TYPE_PIN;
constexpr uint64_t kPuk = UI_PIN_PP_TYPE_PUK;
constexpr uint64_t kSignature = UI_PIN_PP_FLAG_SIGNATURE_PIN;

/// A value after an edit of its field, in a room of 8 bytes. "*" stands for the mask character.
std::string Edit(std::string value, std::wstring field, size_t cursor)
{
    for (wchar_t& character : field)
        if (character == L'*')
            character = kMaskCharacter;
    value.resize(8);
    ApplyEdit(reinterpret_cast<uint8_t*>(value.data()), value.size(), field, cursor);
    return value.substr(0, value.find_last_not_of('\0') + 1);
}

} // namespace

TEST(MaskedEntry, FollowsTheFieldsEdits)
{
    const struct
    {
        const char* what;
        const char* value;
        const wchar_t* field;
        size_t cursor;
        const char* expected;
    } rows[] = {
        {"first character", "", L"1", 1, "1"},
        {"at the end", "123", L"***4", 4, "1234"},
        {"in the middle", "1234", L"**9**", 3, "12934"},
        {"one in place of two", "1234", L"*9*", 2, "194"},
        {"all at once", "1234", L"56789", 5, "56789"},
        {"last one deleted", "1234", L"***", 3, "123"},
        {"first one deleted", "1234", L"***", 0, "234"},
        {"two deleted inside", "12345", L"***", 1, "145"},
        {"emptied", "1234", L"", 0, ""},
        {"up to the room", "1234567", L"*******8", 8, "12345678"},
        {"more than the room", "12345678", L"********9", 9, "12345678"},
        {"characters of one to four bytes", "", L"1é𝄞", 3, "1é𝄞"},
        {"between such characters", "ž€", L"*ö*", 2, "žö€"},
        {"one of them deleted", "ž€ö", L"**", 1, "žö"},
        {"one of them replaced", "ž€ö", L"*1*", 2, "ž1ö"},
        {"more bytes than the room", "1234567", L"*******é", 8, "1234567"},
        {"pasted with a line end", "12", L"**34\r\n", 6, "1234"},
        {"pasted between others with a blank and a line end", "12", L"*34 \n*", 5, "1342"},
        {"pasted with a blank, up to the room", "", L"12345678 ", 9, "12345678"},
        {"a line end pasted alone", "12", L"**\n", 3, "12"},
        {"a line feed pasted inside", "12", L"**3\n4", 5, "12"},
        {"a blank typed", "12", L"** ", 3, "12 "},
        {"a control character beyond ASCII", "12", L"**\x85", 3, "12"},
        {"a mask character pasted", "12", L"**3*4", 5, "12"},
        {"a mask character alone pasted", "12", L"***", 3, "12"},
        {"a mask character pasted over two others", "123456", L"**78*9**", 6, "123456"},
    };
    for (const auto& row : rows)
        EXPECT_EQ(row.expected, Edit(row.value, row.field, row.cursor)) << row.what;
}

TEST(EntryValidation, LetsOnlyUsableValuesPassAndNamesTheFault)
{
    const value_limits limits{4, 8};
    const struct
    {
        uint64_t operation;
        const char* current; // null where the dialog doesn't ask
        const char* fresh;
        const char* confirmation;
        bool isNewEdited;
        const char* complaint;
    } rows[] = {
        {UI_PIN_PP_OP_VERIFY | kPin, "123", nullptr, nullptr, false, "The value of PIN is too short."},
        {UI_PIN_PP_OP_VERIFY | kPin, "1234", nullptr, nullptr, false, nullptr},
        {UI_PIN_PP_OP_VERIFY | kPuk, "123456789", nullptr, nullptr, false, "The value of PUK is too long."},
        // Unblocking a PIN asks for the PUK.
        {UI_PIN_PP_OP_UNBLOCK | kPin, "123", "", "", false, "The value of PUK is too short."},
        {UI_PIN_PP_OP_UNBLOCK | kPin, "123456789", "", "", false, "The value of PIN is too long."},
        // The new value is named first only while it is edited.
        {UI_PIN_PP_OP_CHANGE | kPin, "1", "12", "", false, "The value of PIN is too short."},
        {UI_PIN_PP_OP_CHANGE | kPin, "1", "12", "", true, "The new value of PIN is too short."},
        {UI_PIN_PP_OP_CHANGE | kPin, "1", "5678", "5678", true, "The value of PIN is too short."},
        {UI_PIN_PP_OP_CHANGE | kPin, "1234", "", "", false, "The new value of PIN is too short."},
        {UI_PIN_PP_OP_CHANGE | kPin, "1234", "5678", "", true, "The new values of PIN are different!"},
        {UI_PIN_PP_OP_CHANGE | kPuk, "1234", "5678", "5679", true, "The new values of PUK are different!"},
        {UI_PIN_PP_OP_CHANGE | kPin, "1234", "5678", "5678", true, nullptr},
        {UI_PIN_PP_OP_CHANGE | kPin, "1234", "123456789", "", true, "The new value of PIN is too long."},
        {UI_PIN_PP_OP_INITIALIZE | kPin, nullptr, "123456789", "123456789", true, "The new value of PIN is too long."},
        {UI_PIN_PP_OP_INITIALIZE | kPin, nullptr, "5678", "5678", true, nullptr},
    };
    for (const auto& row : rows) {
        entered_values entered;
        entered.currentLimits = entered.newLimits = limits;
        const char* const values[] = {row.current, row.fresh, row.confirmation};
        for (int i = 0; i < PIN_ENTRY_COUNT; ++i)
            if (values[i] != nullptr)
                entered.values[i] = values[i];
        const entry_verdict verdict = CheckEntry(pin_dialog_mode(row.operation), entered, row.isNewEdited);
        SCOPED_TRACE(std::string(row.complaint != nullptr ? row.complaint : "usable"));
        EXPECT_EQ(row.complaint == nullptr, verdict.isUsable);
        EXPECT_STREQ(row.complaint != nullptr ? row.complaint : "The entered value can be used.", verdict.status.text);
        EXPECT_EQ(row.complaint == nullptr ? STATUS_OK : STATUS_WARNING, verdict.status.icon);
    }
}

TEST(EntryValidation, NeedsAValueAlsoWithoutLimits)
{
    entered_values entered;
    entered.values[PIN_ENTRY_CURRENT] = "";
    const pin_dialog_mode mode(UI_PIN_PP_OP_VERIFY | kPin);
    EXPECT_FALSE(CheckEntry(mode, entered, false).isUsable);
    EXPECT_EQ(STATUS_WARNING, CheckEntry(mode, entered, false).status.icon);
    entered.values[PIN_ENTRY_CURRENT] = "a long value";
    EXPECT_TRUE(CheckEntry(mode, entered, false).isUsable);
}

TEST(DialogTexts, NameTheValueThatIsAskedFor)
{
    const struct
    {
        uint64_t operation;
        bool areTriesKnown;
        const char* title;
        const char* current;
        const char* fresh;
    } rows[] = {
        {UI_PIN_PP_OP_VERIFY | kPuk, true, "PUK verification", "PUK", "New PUK"},
        {UI_PIN_PP_OP_VERIFY | kPin | kSignature, true, "Verification of signature PIN (QPIN)", "QPIN", "New QPIN"},
        {UI_PIN_PP_OP_CHANGE | kPin | kSignature | 0x2000, true, "PIN change", "Current PIN", "New PIN"},
        {UI_PIN_PP_OP_UNBLOCK | kPin, true, "PIN unblock", "PUK", "New PIN"},
        {UI_PIN_PP_OP_UNBLOCK | kPuk | kSignature, true, "Signature PUK (QPUK) unblock", "PUK", "New QPUK"},
        {UI_PIN_PP_OP_INITIALIZE | kPin, true, "PIN initialization", "PUK", "New PIN"},
        {UI_PIN_PP_OP_INITIALIZE | kPin | kSignature, false, "PIN initialization", "Current PIN", "New PIN"},
        {UI_PIN_PP_OP_INITIALIZE | kPuk, true, "PUK initialization", "Current PUK", "New PUK"},
        {UI_PIN_PP_OP_VERIFY | UI_PIN_PP_OP_CHANGE | kPin, true, "", "", "New PIN"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        const pin_dialog_mode mode(row.operation);
        EXPECT_STREQ(row.title, GetTitleText(mode));
        EXPECT_STREQ(row.current, GetCurrentLabel(mode, row.areTriesKnown));
        EXPECT_STREQ(row.fresh, GetNewLabel(mode));
    }
    EXPECT_STREQ("Enter the QPUK on the reader keyboard.",
                 GetPinPadPrompt(pin_dialog_mode(UI_PIN_PP_OP_CHANGE | kPuk | kSignature)));
    EXPECT_STREQ("Enter the code on the reader keyboard.",
                 GetPinPadPrompt(pin_dialog_mode(UI_PIN_PP_OP_UNBLOCK | kPin)));
}

TEST(DialogTexts, TellTheTriesLeft)
{
    const pin_dialog_mode verify(UI_PIN_PP_OP_VERIFY | kPin);
    const pin_dialog_mode unblock(UI_PIN_PP_OP_UNBLOCK | kPin);
    const pin_dialog_mode pinPad(UI_PIN_PP_OP_VERIFY | kPin, UI_PIN_PP_DEVICE_PINPAD);
    const struct
    {
        status_line status;
        EStatusIcon icon;
        const char* text;
    } rows[] = {
        {GetFirstStatus(verify, 5), STATUS_INFO, "Number of attempts"},
        {GetFirstStatus(verify, 1), STATUS_WARNING, "The last attempt remains."},
        {GetFirstStatus(verify, 0), STATUS_ERROR, "PIN is locked."},
        {GetFirstStatus(verify, {}), STATUS_WARNING, "The new value of PIN is too short."},
        {GetFirstStatus(pinPad, {}), STATUS_INFO, "PIN has not been initialized yet."},
        {GetStatus(pinPad, {}, true), STATUS_INFO, "PIN has not been initialized yet."},
        {GetStatus(verify, 2, true), STATUS_ERROR, "Bad PIN value! Remaining attempts : %d"},
        {GetStatus(unblock, 2, true), STATUS_ERROR, "Bad PUK value. Remaining attempts : %d"},
        {GetStatus(unblock, 0, true), STATUS_ERROR, "PUK is locked."},
        {GetStatus(unblock, 0, false), STATUS_ERROR, "PIN is locked."},
        {GetStatus(verify, 2, false), STATUS_INFO, "Remaining attempts : %d"},
        // Not "locked": nobody has said so.
        {GetStatus(verify, {}, false), STATUS_OK, "The entered value can be used."},
    };
    for (const auto& row : rows) {
        EXPECT_STREQ(row.text, row.status.text);
        EXPECT_EQ(row.icon, row.status.icon) << row.text;
    }
}

TEST(DialogTexts, CountTheCachedPinDown)
{
    const struct
    {
        int seconds;
        const char* still;
    } rows[] = {
        {3725, "01:02:05"}, {3601, "01:00:01"}, {3600, "60:00"},  {75, "01:15"},   {61, "01:01"},   {60, "60 seconds"},
        {6, "6 seconds"},   {5, "5 seconds"},   {3, "3 seconds"}, {2, "2 second"}, {0, "0 second"},
    };
    for (const auto& row : rows)
        EXPECT_EQ("Use QPIN from internal cache (still " + std::string(row.still) + ")",
                  FillCacheTime(GetCacheTimeText(row.seconds), row.seconds));
}

TEST(DialogLanguage, FallsBackToEnglish)
{
    EXPECT_STREQ("cs", GetRequestedCatalog("CZ"));
    EXPECT_STREQ("de", GetRequestedCatalog("de"));
    EXPECT_STREQ("en_GB", GetRequestedCatalog("en"));
    EXPECT_STREQ("en_GB", GetRequestedCatalog("de_DE"));
    EXPECT_STREQ("sk", GetSystemCatalog("sk_SK"));
    EXPECT_STREQ("en_GB", GetSystemCatalog("fr_FR"));
}
