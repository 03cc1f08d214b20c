/// A card module's side and the real PIN-entry program that PIN_PROGRAM names, with a person who types.
#pragma once

#include "pinui/module/comm_ui_pin_provider.h"
#include "pinui/module/ui_pin_manager.h"
#include "tests/pinui/dialog_doubles.h"
#include "tests/pkcs11/recording_log.h"
#include "tests/support/test_display.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sstream>
#include <thread>
#include <unistd.h>

class PinDialog : public testing::Test
{
protected:
    PinDialog()
    {
        std::filesystem::create_directories(m_folder);
        std::filesystem::current_path(m_folder);
        std::ofstream("talvotest.cfg") << "LogP11PinProvider=file:" << m_folder << "/log\n";
        token.pin = "geheim";
        manager.InitInterface(&token);
        SetOperation(UI_PIN_PP_OP_VERIFY);
        for (uint64_t id : {UI_PIN_PP_VALUE_CURRENT_MIN_SIZE, UI_PIN_PP_VALUE_NEW_MIN_SIZE})
            manager.SetParam(id, 4ul);
        for (uint64_t id : {UI_PIN_PP_VALUE_CURRENT_MAX_SIZE, UI_PIN_PP_VALUE_NEW_MAX_SIZE})
            manager.SetParam(id, 8ul);
        manager.SetParam(UI_PIN_PP_VALUE_CURRENT_ATTAMPTS, 3ul);
    }
    ~PinDialog() override
    {
        const std::string log = GetLog();
        EXPECT_NE(std::string::npos, log.find("**** START test v [" PIN_PROGRAM_VERSION "] ****"));
        for (const char* secret : {"geheim", "67 65 68 65", "67656865"})
            EXPECT_EQ(std::string::npos, log.find(secret));
        std::filesystem::current_path("/");
        std::filesystem::remove_all(m_folder);
    }

    void SetOperation(uint64_t operation) { manager.SetParam(UI_PIN_PP_OPERATION, operation | UI_PIN_PP_TYPE_PIN); }

    static std::string GetLog()
    {
        std::stringstream text;
        text << std::ifstream("log").rdbuf();
        return text.str();
    }
    std::string GetValue(uint64_t id) const
    {
        uint64_t size;
        const uint8_t* value = manager.GetParamBinary(id, &size);
        return std::string(value, value + size);
    }

    static std::string WaitForDialog()
    {
        const std::string window = CTestDisplay::WaitForWindow("PIN");
        CTestDisplay::Focus(window);
        return window;
    }

    /// How the dialog ends when somebody does this before it.
    int Run(const std::function<void(const std::string& window)>& act)
    {
        EXPECT_TRUE(manager.Init(&provider)) << manager.GetLastError();
        std::thread person([&] { act(WaitForDialog()); });
        int result = UI_PIN_PP_RESULT_UNKNOWN;
        EXPECT_TRUE(manager.Show(&result)) << manager.GetLastError();
        person.join();
        const size_t shown = moduleLog.GetText().size();
        EXPECT_TRUE(manager.Final(false)) << manager.GetLastError();
        EXPECT_NE(std::string::npos, moduleLog.GetText().find("exit code : 255", shown)); // ended by itself
        return result;
    }

    CRecordingLog moduleLog;
    CTestDisplay display;
    CTestToken token;
    CCommUIPinProvider provider{PIN_PROGRAM};
    CUIPinManager manager; // ends before its provider

private:
    const std::string m_folder = testing::TempDir() + "/pin_dialog." + std::to_string(getpid());
};
