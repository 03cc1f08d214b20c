/// The two ends of a PIN dialog as tests play them: the card and the window.
#pragma once

#include "pinui/ui_pin_manager_core.h"
#include "pinui/ui_pin_provider.h"
#include "pinui/ui_token.h"

#include <atomic>
#include <functional>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

/// Knows one PIN and writes down every question.
class CTestToken : public CUIToken
{
public:
    std::string pin = "1234";
    uint64_t triesLeft = 3;
    std::atomic<bool> isPresent{true};

    bool VerifyPin(bool user, const uint8_t* value, uint64_t length, uint64_t& tries) override
    {
        return Verify(user ? "user " : "puk ", value, length, tries);
    }
    bool VerifyPinRole(uint64_t role, const uint8_t* value, uint64_t length, uint64_t& tries) override
    {
        return Verify("role " + std::to_string(role) + " ", value, length, tries);
    }
    bool IsPresent() override { return isPresent; }

    /// All questions since the last call.
    std::string TakeQuestions()
    {
        std::lock_guard<std::mutex> lock(m_lock);
        return std::exchange(m_questions, "");
    }

private:
    bool Verify(const std::string& who, const uint8_t* value, uint64_t length, uint64_t& tries)
    {
        const std::string entered(value, value + length);
        std::lock_guard<std::mutex> lock(m_lock);
        m_questions += who + entered + ";";
        if (entered == pin)
            return true;
        tries = triesLeft > 0 ? --triesLeft : 0;
        return false;
    }

    std::mutex m_lock;
    std::string m_questions;
};

/// A window that a test operates.
class CTestProvider : public CUIPinProvider
{
public:
    using event = std::pair<uint64_t, uint64_t>;

    CTestProvider() : CUIPinProvider(false) {}

    uint64_t openError = 0;
    std::function<int()> run = [] { return UI_PIN_PP_RESULT_OK; };
    std::vector<bool> closes; // the force flags

    bool Open(CUIPinManagerCore*) override { return Report(openError); }
    bool Close(bool force) override
    {
        closes.push_back(force);
        return Report(0);
    }
    bool Exec(int* result) override
    {
        *result = run();
        return Report(0);
    }

    using CUIPinProvider::OnEvent;
    void OnEvent(uint64_t id, uint64_t value) override
    {
        std::lock_guard<std::mutex> lock(m_lock);
        m_events.emplace_back(id, value);
    }
    std::vector<event> TakeEvents()
    {
        std::lock_guard<std::mutex> lock(m_lock);
        return std::exchange(m_events, {});
    }

private:
    std::mutex m_lock;
    std::vector<event> m_events;
};
