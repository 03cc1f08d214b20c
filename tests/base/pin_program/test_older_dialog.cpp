/// The older PIN-entry program in whole conversations.
#include "tests/end_to_end/pin_dialog/pin_dialog_fixture.h"
#include "tests/pinui/fake_pin_pad.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

namespace {

class OlderPinDialog : public PinDialog
{
protected:
    static std::string GetTitle(const std::string& window) { return ReadCommand("xdotool getwindowname " + window); }

    /// Of the window, which is then cancelled.
    int GetHeight()
    {
        std::string geometry;
        Run([&](const std::string& window) {
            EXPECT_EQ("PIN verification\n", GetTitle(window));
            geometry = ReadCommand("xdotool getwindowgeometry --shell " + window);
            display.Type({"Escape"});
        });
        return std::stoi(geometry.substr(geometry.find("HEIGHT=") + strlen("HEIGHT=")));
    }
};

} // namespace

TEST_F(OlderPinDialog, ServesEveryOperation)
{
    const struct
    {
        uint64_t operation;
        std::string title;
        const char* questions;
    } rows[] = {
        {UI_PIN_PP_OP_VERIFY, "PIN verification", "user geheim;"},
        {UI_PIN_PP_OP_CHANGE, "PIN change", "user geheim;"},
        {UI_PIN_PP_OP_UNBLOCK, "PIN unblock", "puk geheim;"},
        {UI_PIN_PP_OP_INITIALIZE, "PIN initialization", ""},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        SetOperation(row.operation);
        const bool asksCurrent = row.operation != UI_PIN_PP_OP_INITIALIZE;
        const bool asksNew = row.operation != UI_PIN_PP_OP_VERIFY;
        manager.RemoveParam(UI_PIN_PP_VALUE_CURRENT);
        manager.RemoveParam(UI_PIN_PP_VALUE_NEW);
        if (!asksCurrent)
            for (uint64_t id :
                 {UI_PIN_PP_VALUE_CURRENT_MIN_SIZE, UI_PIN_PP_VALUE_CURRENT_MAX_SIZE, UI_PIN_PP_VALUE_CURRENT_ATTAMPTS})
                manager.RemoveParam(id);
        EXPECT_EQ(UI_PIN_PP_RESULT_OK, Run([&](const std::string& window) {
                      EXPECT_EQ(row.title + "\n", GetTitle(window));
                      if (asksCurrent)
                          display.Type({"geheim"});
                      if (asksCurrent && asksNew)
                          display.Type({"Tab"});
                      if (asksNew)
                          display.Type({"geheim2", "Tab", "geheim2"});
                      display.Type({"Return"});
                  }));
        EXPECT_EQ(row.questions, token.TakeQuestions());
        if (asksNew) {
            EXPECT_EQ("geheim2", GetValue(UI_PIN_PP_VALUE_NEW));
        }
    }
}

TEST_F(OlderPinDialog, AccompaniesAnEntryOnAPinPad)
{
    CChannel channel;
    CCardConnection connection(CHANNEL_TYPE_PCSC, "reader", CHANNEL_PROTOCOL_T1, CBuffer());
    manager.InitInterface(&channel, &connection);
    g_fakePinPad.isThere = true;
    EXPECT_EQ(UI_PIN_PP_RESULT_OK,
              Run([&](const std::string& window) { manager.PinPadProcessEvent(PINPAD_EVENT_END, 1); }));
    g_fakePinPad = {};
}

TEST_F(OlderPinDialog, ShowsOneCustomersLogoAndNothingOfSignaturePins)
{
    manager.SetParam(UI_PIN_PP_CUSTOMER, "qir");
    const int usual = GetHeight();
    // The customer's logo is 7 pixels higher than ours. The signature mark or the cache would add more.
    manager.SetParam(UI_PIN_PP_CUSTOMER, "QIR");
    SetOperation(UI_PIN_PP_OP_VERIFY | UI_PIN_PP_FLAG_SIGNATURE_PIN | UI_PIN_PP_FLAG_CACHE_OFFERED |
                 UI_PIN_PP_FLAG_CACHE_VALID);
    EXPECT_EQ(usual + 7, GetHeight());
}

TEST_F(OlderPinDialog, WritesTheTraceLog)
{
    std::ofstream("talvotest.cfg") << "LogP11PinProvider=(0,0x180,0)file:log\n";
    EXPECT_EQ(UI_PIN_PP_RESULT_OK, Run([&](const std::string&) {
                  display.Type({"falsch", "Return", "geheim", "Return"});
              }));
    const std::string log = GetLog();
    EXPECT_THAT(log, testing::StartsWith("[]IN     **** START test v [1.6.24.0307] ****\n"));
    EXPECT_THAT(log, HasSubstr(">>   CUIPinManager::CUIPinManager((nil))\n"));
    EXPECT_THAT(log, HasSubstr(">>   CCommUIPinManager::CCommNotifyThread::Entry()\n"));
    EXPECT_THAT(log, HasSubstr(">>   CUIPinManager::Final(true)\n[]<<   CUIPinManager::Final( false )\n"));
    EXPECT_THAT(log, testing::EndsWith("[]IN     **** STOP test v [1.6.24.0307] ****\n"));
}
