// Whose keys reach the card while the PIN dialog comes up, and after it has refused a PIN.
#include "uipinprovider/key_guard.h"

#include <gtest/gtest.h>

#include <string>

namespace {

constexpr int kEnter = 13;

/// A dialog that refuses every PIN, and the person before it. Each character is a tenth of a second: a digit, "<" for
/// Backspace, "E" for Enter, "H" for Enter that is held on, and "." for nothing.
class CPerson
{
public:
    enum EDialog
    {
        PIN,
        LAST_TRY,
        REMEMBERED_PIN, // only wants to be confirmed
    };

    static std::string Play(EDialog dialog, const std::string& keys, bool isPressHeld = false)
    {
        CPerson person(dialog, isPressHeld);
        for (const char key : keys)
            person.Press(key);
        return person.m_confirmed + person.m_field;
    }

private:
    using EInput = CKeyGuard::EInput;
    using EVerdict = CKeyGuard::EVerdict;

    CPerson(EDialog dialog, bool isPressHeld) : m_dialog(dialog), m_tries(dialog == LAST_TRY ? 1 : 3)
    {
        m_guard.Appear(m_now, m_tries == 1);
        if (isPressHeld)
            m_guard.HoldPress(kEnter, m_now);
    }

    void Press(char key)
    {
        if (key == 'H')
            for (int i = 0; i < 4; ++i)
                Confirm(m_now + std::chrono::milliseconds(i * 25));
        else if (key != '.')
            m_guard.ReleasePress(kEnter);
        if (key == 'E')
            Confirm(m_now);
        else if (key == '<') {
            m_field = m_field.substr(0, std::max<size_t>(m_field.size(), 1) - 1);
            static_cast<void>(m_guard.Judge(m_field.empty() ? EInput::Emptied : EInput::Deletion, m_now));
        } else if (isdigit(key) && m_dialog == REMEMBERED_PIN) {
            EXPECT_EQ(EVerdict::Take, m_guard.Judge(EInput::Stray, m_now));
        } else if (isdigit(key)) {
            if (m_guard.Judge(m_field.empty() ? EInput::Begin : EInput::Text, m_now) == EVerdict::TakeAnew)
                m_field.clear();
            m_field += key;
        }
        m_now += std::chrono::milliseconds(100);
    }

    void Confirm(CKeyGuard::time now)
    {
        if (m_guard.HoldPress(kEnter, now))
            return;
        const bool isUsable = m_dialog == REMEMBERED_PIN || m_field.size() >= 4;
        const EVerdict verdict = m_guard.Judge(isUsable ? EInput::Enter : EInput::Step, now);
        if (!isUsable || verdict == EVerdict::Ignore)
            return;
        const std::string value = std::exchange(m_field, "");
        m_guard.ForgetText();
        if (verdict == EVerdict::Clear)
            return;
        m_confirmed += value + ";";
        m_guard.Refuse(now, --m_tries == 1);
    }

    const EDialog m_dialog;
    CKeyGuard m_guard;
    CKeyGuard::time m_now = CKeyGuard::clock::now();
    int m_tries;
    std::string m_field, m_confirmed;
};

} // namespace

TEST(KeyGuard, TellsWhoMeansTheDialogByTheTimeOfTheKeys)
{
    const struct
    {
        const char* who;
        CPerson::EDialog dialog;
        const char* keys;
        const char* expected;
    } rows[] = {
        {"waits for the dialog", CPerson::PIN, "...1234E", "1234;"},
        {"begins at once", CPerson::PIN, "..1234E", "1234"},
        {"and presses Enter again", CPerson::PIN, "..1234E..........E", "1234;"},
        {"or again and again", CPerson::PIN, "..1234E..E..E..E..E", "1234;"},
        {"or types anew", CPerson::PIN, "..1234E.....1234E..........E", "1234;"},
        {"or takes it back first", CPerson::PIN, "..1234E....<<<<1234E", "1234;"},
        {"or corrects it", CPerson::PIN, "..1243E.....<<34E..........E", "1234;"},
        {"begins at once, and hesitates", CPerson::PIN, "..12..............3456E...............123456E", "123456;"},
        {"does so slowly", CPerson::PIN, "..1....2....3....4E.....1....2....3....4E..........E", "1234;"},
        {"types amounts elsewhere", CPerson::PIN, ".1250E99E....1350E...1725E1250E..", "1250"},
        {"has just typed one", CPerson::PIN, ".E...1250E", "1250"},
        {"looks one up before Enter", CPerson::PIN, ".1250..............E", "1250"},
        {"types some, and then the PIN", CPerson::PIN, ".1250E99E1350E..............1234E", "1234;"},
        {"stops in the middle of one", CPerson::PIN, ".1250E99E1350E12..............1234E", "1234;"},
        {"stops in the middle of the first", CPerson::PIN, ".12.....1234E...............1234E", "1234;"},
        {"does so later", CPerson::PIN, ".99E....1350E...12..............1234E..............1234E", "1234;"},
        {"mistypes, and begins anew at once", CPerson::PIN, "...1235E..1234E..........E", "1235;1234;"},
        {"mistypes, and begins anew", CPerson::PIN, "...1235E.....1234E", "1235;1234;"},
        {"presses Enter twice", CPerson::PIN, "...1235E.E....1234E", "1235;1234;"},
        {"goes on with amounts after one was refused", CPerson::PIN, "...1250E..1350E..1725E..", "1250;1725"},
        {"has one try", CPerson::LAST_TRY, "...1234E..........E", "1234;"},
        {"has one try, and hesitates", CPerson::LAST_TRY, ".......12..............34E.............1234E", "1234;"},
        {"types amounts elsewhere", CPerson::LAST_TRY, "......1250E.......1350E.......1725E", "1725"},
        {"confirms a remembered PIN", CPerson::REMEMBERED_PIN, "...E", ";"},
        {"does so too soon, and impatiently", CPerson::REMEMBERED_PIN, "..E..E..E..E..E", ";"},
        {"types amounts elsewhere", CPerson::REMEMBERED_PIN, ".1250E99E.....1350E...725E", ""},
        {"begins with that later", CPerson::REMEMBERED_PIN, "........1250E99E", ""},
        {"types some, and then means the dialog", CPerson::REMEMBERED_PIN, ".1250E99E..............E", ";"},
    };
    for (const auto& row : rows)
        EXPECT_EQ(row.expected, CPerson::Play(row.dialog, row.keys)) << row.who << ": " << row.keys;
}

TEST(KeyGuard, TakesAHeldKeyForOnePress)
{
    const std::string held(30, 'H');
    EXPECT_EQ("", CPerson::Play(CPerson::REMEMBERED_PIN, held, true));
    EXPECT_EQ("", CPerson::Play(CPerson::REMEMBERED_PIN, "....." + held, true)) << "before it is repeated";
    EXPECT_EQ("", CPerson::Play(CPerson::REMEMBERED_PIN, held)) << "as GNOME tells it";
    EXPECT_EQ(";", CPerson::Play(CPerson::REMEMBERED_PIN, "..." + held));
    EXPECT_EQ(";", CPerson::Play(CPerson::REMEMBERED_PIN, held + ".E", true));
}
