// Whose keys reach the card while the PIN dialog comes up, and after it has refused a PIN.
#include "uipinprovider/key_guard.h"

#include <gtest/gtest.h>

#include <string>

namespace {

/// A dialog that refuses every PIN, and the person before it. Each character is a tenth of a second: a digit, "E" for
/// Enter, "B" for a blank, and "." for nothing.
class CPerson
{
public:
    enum EDialog
    {
        PIN,
        LAST_TRY,
        REMEMBERED_PIN, // only wants to be confirmed
        HELD_ENTER,     // likewise, and Enter is down when it appears
    };

    static std::string Play(EDialog dialog, const std::string& keys)
    {
        CPerson person(dialog);
        for (const char key : keys)
            person.Press(key);
        return person.m_confirmed + person.m_field;
    }

private:
    explicit CPerson(EDialog dialog) : m_dialog(dialog), m_tries(dialog == LAST_TRY ? 1 : 3)
    {
        m_guard.Appear(m_now, m_tries == 1, dialog == HELD_ENTER);
    }

    void Press(char key)
    {
        if (key == 'E' || key == 'B')
            Confirm(key == 'B');
        else if (isdigit(key) && m_dialog >= REMEMBERED_PIN)
            m_guard.Stray(m_now);
        else if (isdigit(key)) {
            m_field += key;
            m_guard.Type(m_now);
        }
        m_now += std::chrono::milliseconds(100);
    }

    void Confirm(bool isBlank)
    {
        if (m_dialog < REMEMBERED_PIN && m_field.size() < 4)
            return;
        const CKeyGuard::EVerdict verdict = m_guard.Press(m_now, isBlank);
        if (verdict == CKeyGuard::EVerdict::Ignore)
            return;
        if (verdict == CKeyGuard::EVerdict::Take) {
            m_confirmed += m_field + ";";
            m_guard.Appear(m_now, --m_tries == 1);
        }
        m_field.clear();
        m_guard.ForgetText();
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
        {"begins at once", CPerson::PIN, "..1234E", ""},
        {"and types anew", CPerson::PIN, "..1234E...........1234E", "1234;"},
        {"begins at once, and hesitates", CPerson::PIN, "..12..............3456E....123456E", "123456;"},
        {"types amounts elsewhere", CPerson::PIN, ".1250E99E....1350E...1725E1250E..", ""},
        {"looks one up before Enter", CPerson::PIN, ".1250..............E", ""},
        {"types some, and then the PIN", CPerson::PIN, ".1250E99E1350E..............1234E", "1234;"},
        {"stops in the middle of one", CPerson::PIN, ".1250E99E12..............1234E......1234E", "1234;"},
        {"mistypes, and begins anew at once", CPerson::PIN, "...1235E.1234E...........1234E", "1235;1234;"},
        {"mistypes, and begins anew", CPerson::PIN, "...1235E...1234E", "1235;1234;"},
        {"presses Enter twice", CPerson::PIN, "...1235E.E....1234E", "1235;1234;"},
        {"has one try", CPerson::LAST_TRY, "...1234E.............1234E", "1234;"},
        {"types amounts elsewhere", CPerson::LAST_TRY, "......1250E.......1350E.......1725E", ""},
        {"goes on with amounts after two were refused", CPerson::PIN, "...1250E...1350E...1725E....1999E",
         "1250;1350;"},
        {"confirms a remembered PIN", CPerson::REMEMBERED_PIN, "...E", ";"},
        {"does so too soon", CPerson::REMEMBERED_PIN, "..E.......E", ";"},
        {"turns pages elsewhere, and then means it", CPerson::REMEMBERED_PIN, "........B..........B", ";"},
        {"has held Enter since before", CPerson::HELD_ENTER, "......EEEEEEEEEEEEEE", ""},
        {"has held it for longer", CPerson::HELD_ENTER, "EEEEEEEEEEEEEEEEEEEE", ""},
        {"types amounts elsewhere", CPerson::REMEMBERED_PIN, ".1250E99E.....1350E...725E..E", ""},
        {"begins with that later", CPerson::REMEMBERED_PIN, "........1250E99E", ""},
        {"types some, and then means the dialog", CPerson::REMEMBERED_PIN, ".1250E99E..............E", ";"},
    };
    for (const auto& row : rows)
        EXPECT_EQ(row.expected, CPerson::Play(row.dialog, row.keys)) << row.who << ": " << row.keys;
}
