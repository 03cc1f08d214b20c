/// A card holder and their PINs: a built module, its real PIN program on a virtual screen, the real PC/SC service.
#pragma once

#include "tests/card/pcsc_service.h"
#include "tests/common/temporary_folder.h"
#include "tests/support/loaded_module.h"
#include "tests/support/test_display.h"
#include "tests/token/fixture/test_key.h"
#include "token/vendor/vendor_constants.h"

#include <future>

constexpr char kReader[] = "Desk";
// Too long to turn up in the log by chance.
constexpr char kNewPin[] = "9753186420";

/// The module and its signed PIN program lie side by side, as they are installed.
template <typename Card, typename Profile>
class PinEntryWith : public testing::Test
{
protected:
    PinEntryWith(const char* module, const char* program, const std::string& tokenClass) : m_tokenClass(tokenClass)
    {
        std::filesystem::current_path(m_folder.GetPath("."));
        std::filesystem::copy_file(module, "libtalvotest.so");
        std::filesystem::copy_file(program, "talvotest");
        EXPECT_EQ(0, system(SIGN_MODULE " talvotest"));
    }
    ~PinEntryWith() override
    {
        if (m_module)
            (*m_module)->C_Finalize(nullptr);
        m_module.reset();
        const std::string log = m_folder.Read("log");
        EXPECT_NE(std::string::npos, log.find(m_tokenClass + "::createPinProvider("));
        for (const char* secret : {kNewPin, "39 37 35 33 31 38 36 34", "3937353331383634"})
            EXPECT_EQ(std::string::npos, log.find(secret)) << secret;
        std::filesystem::current_path(m_previousFolder);
    }

    Session start(const std::string& settings = "", PinPadMode pinPad = PinPadMode::None)
    {
        m_folder.Write("talvotest.cfg", "LogP11=file:" + m_folder.GetPath("log") +
                                            "\nP11PinProvider=remote\nLanguage=en\nDlgTout=60000\n" + settings + "\n");
        m_service.plug(kReader, pinPad);
        m_service.insert(m_plug, kReader);
        m_module.emplace(m_folder.GetPath("libtalvotest.so"));
        EXPECT_EQ(CKR_OK, (*m_module)->C_Initialize(nullptr));
        return Session(m_module->operator->(), m_module->GetSlots(CK_TRUE).at(0));
    }

    /// The result of a call during which the holder does this, once a window with this title has come.
    static CK_RV answer(const std::string& title, const std::function<void()>& act, const std::function<CK_RV()>& call)
    {
        const auto holder = std::async(std::launch::async, [&] {
            const std::string window = CTestDisplay::WaitForWindow("^" + title + "$");
            ASSERT_NE("", window) << title;
            CTestDisplay::Focus(window);
            act();
        });
        return call();
    }

    static CK_RV type(const std::string& title, std::initializer_list<const char*> inputs,
                      const std::function<CK_RV()>& call)
    {
        return answer(
            title, [&] { CTestDisplay::Type(inputs); }, call);
    }

    const std::string m_tokenClass;
    const CTemporaryFolder m_folder;
    const std::filesystem::path m_previousFolder = std::filesystem::current_path();
    CTestDisplay m_display;
    Card m_card{Profile()};
    PcscService m_service{{kReader, "Other"}};
    CardPlug m_plug{m_card};
    std::optional<CLoadedModule> m_module;
};
