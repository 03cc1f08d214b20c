/*
 * Checks which texts the configurator passes to a PIN manager for a token, in which order, and
 * that it stops at the first one refused.
 */
#include "pinui/module/ui_pin_manager.h"
#include "pkcs11/slots/token_ui_configurator.h"
#include "tests/pkcs11/bare_token.h"
#include "tests/pkcs11/object_helpers.h"

#include <gtest/gtest.h>

namespace {

class CListeningManager : public CUIPinManagerCore
{
public:
    using CUIPinManagerCore::SetParam;
    bool SetParam(uint64_t id, const char* text) override
    {
        // The low four bits are enough to tell the parameters apart. The text is noted before the
        // answer, so a refused one is listed too, as 7=Reader in the last row.
        texts += std::to_string(id & 0xF) + "=" + (text != nullptr ? text : "(null)") + ";";
        return id != refused;
    }
    std::string texts;
    uint64_t refused = 0;
};

} // namespace

TEST(TokenUIConfigurator, TellsWhoseTokenItIs)
{
    CP11Slot slot(nullptr);
    slot.SetString(SLOT_A_NAME, "Reader");
    // Declared after the slot it points to, so it is destroyed first.
    CBareToken token(&slot);
    token.SetString(TOKEN_A_SERIAL_NUMBER, "42");
    const struct
    {
        const char* what;
        const CP11Token* token;
        uint64_t refused;
        CK_RV code;
        const char* texts;
    } rows[] = {
        {"no token", nullptr, 0, CKR_OK, "4=MD;"},
        {"no label", &token, 0, CKR_OK, "4=MD;7=Reader;8=(null);9=42;"},
        {"slot refused", &token, UI_PIN_PP_SLOT, CKR_GENERAL_ERROR, "4=MD;7=Reader;"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        CListeningManager manager;
        manager.refused = row.refused;
        EXPECT_EQ(row.code, GetCode([&] { CP11TokenUIConfigurator(row.token).Configure(&manager); }));
        EXPECT_EQ(row.texts, manager.texts);
    }
}
