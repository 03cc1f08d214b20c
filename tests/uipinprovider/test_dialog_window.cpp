// The PIN dialog's window on a display of its own.
#include "pinui/ui_pin_manager_core.h"
#include "tests/pkcs11/recording_log.h"
#include "tests/support/test_display.h"
#include "uipinprovider/caller_window.h"
#include "uipinprovider/image_resources.h"
#include "uipinprovider/masked_entry.h"
#include "uipinprovider/pin_dialog.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <dlfcn.h>
#include <fcntl.h>
#include <fstream>
#include <string>
#include <sys/wait.h>
#include <unistd.h>
#include <utility>
#include <vector>
#include <wx/app.h>
#include <wx/button.h>
#include <wx/checkbox.h>
#include <wx/clipbrd.h>
#include <wx/display.h>
#include <wx/image.h>
#include <wx/sizer.h>
#include <wx/stattext.h>
#include <wx/textctrl.h>
#include <wx/translation.h>

#include <X11/Xatom.h> // last: these macros are everyday words
#include <X11/Xlib.h>

// Asked by the sanitizers. The font library keeps its caches to the end; the toolkit's libraries were built without the
// thread sanitizer, which so doesn't see their locks.
extern "C" const char* __lsan_default_suppressions() { return "leak:libfontconfig"; }
extern "C" const char* __tsan_default_suppressions()
{
    return "called_from_lib:libfontconfig.so\ncalled_from_lib:libglib-2.0.so\n";
}

namespace {

constexpr uint64_t kPin = UI_PIN_PP_TYPE_PIN;
constexpr uint64_t kSignature = UI_PIN_PP_FLAG_SIGNATURE_PIN;
constexpr uint64_t kCacheOffered = UI_PIN_PP_FLAG_CACHE_OFFERED;
constexpr uint64_t kCachedPin = UI_PIN_PP_OP_VERIFY | kPin | kSignature | kCacheOffered | UI_PIN_PP_FLAG_CACHE_VALID;

/// Of GTK, whose headers the build doesn't need.
template <typename Function>
Function* GetFunction(const char* name)
{
    return reinterpret_cast<Function*>(dlsym(RTLD_DEFAULT, name));
}

/// The toolkit starts once in a process.
class CToolkit
{
public:
    static void Start() { static const CToolkit toolkit; }

private:
    CToolkit()
    {
        setenv("GDK_DPI_SCALE", "1.5", 1); // what has room with large letters has it with others
        wxApp::SetInstance(new wxApp);
        int argc = 0;
        wxEntryStart(argc, static_cast<char**>(nullptr));
        wxImage::AddHandler(new wxPNGHandler);
        PadTexts();
    }
    ~CToolkit() { wxEntryCleanup(); }

    /// As some themes do.
    static void PadTexts()
    {
        void* style = GetFunction<void*()>("gtk_css_provider_new")();
        GetFunction<int(void*, const char*, ssize_t, void*)>("gtk_css_provider_load_from_data")(
            style, "label { padding: 0 2px; }", -1, nullptr);
        void* screen = GetFunction<void*()>("gdk_screen_get_default")();
        GetFunction<void(void*, void*, unsigned)>("gtk_style_context_add_provider_for_screen")(screen, style, 600);
    }

    CTestDisplay m_display{"1280x650"}; // Not every dialog has room for its details below.
};

/// Lets the window do what is due, and what becomes due meanwhile.
void Wait(std::chrono::milliseconds time = std::chrono::milliseconds(100))
{
    const auto end = std::chrono::steady_clock::now() + time;
    while (std::chrono::steady_clock::now() < end) {
        wxTheApp->Yield();
        wxMilliSleep(1);
    }
}

/// As long as a person needs to see what a dialog shows.
void Look() { Wait(std::chrono::milliseconds(600)); }

void Act(const std::string& commands)
{
    ReadCommand("xdotool " + commands);
    Wait();
}

struct CTestManager : CUIPinManagerCore
{
    explicit CTestManager(uint64_t operation)
    {
        SetParam(UI_PIN_PP_OPERATION, operation);
        for (uint64_t id : {UI_PIN_PP_VALUE_CURRENT_MIN_SIZE, UI_PIN_PP_VALUE_NEW_MIN_SIZE})
            SetParam(id, uint64_t{4});
        for (uint64_t id : {UI_PIN_PP_VALUE_CURRENT_MAX_SIZE, UI_PIN_PP_VALUE_NEW_MAX_SIZE})
            SetParam(id, uint64_t{8});
        for (uint64_t id : {UI_PIN_PP_VALUE_CURRENT, UI_PIN_PP_VALUE_NEW})
            SetParam(id, nullptr, 8);
        SetParam(UI_PIN_PP_VALUE_CURRENT_ATTAMPTS, uint64_t{3});
    }

    std::string GetCurrent() const
    {
        uint64_t size;
        const uint8_t* value = GetParamBinary(UI_PIN_PP_VALUE_CURRENT, &size);
        return std::string(value, value + GetValueLength(value, size));
    }

    /// The card takes its time, and refuses every value.
    bool OnOK() override
    {
        decisions += "OK " + GetCurrent() + ";";
        wxMilliSleep(100);
        const uint64_t tries = GetParamLong(UI_PIN_PP_VALUE_CURRENT_ATTAMPTS) - 1;
        SetParam(UI_PIN_PP_VALUE_CURRENT_ATTAMPTS, tries);
        dialog->OnEvent(UI_PIN_PP_VALUE_CURRENT_ATTAMPTS, tries);
        return false;
    }
    bool OnCancel() override
    {
        decisions += "Cancel;";
        return true;
    }

    CUIPinProvider* dialog = nullptr;
    std::string decisions;
};

/// The window of a dialog that nobody runs.
class CTestDialog : public CUIPinProviderWx
{
public:
    explicit CTestDialog(CTestManager& manager)
    {
        m_manager = &manager;
        manager.dialog = this;
        m_mode =
            pin_dialog_mode(manager.GetParamLong(UI_PIN_PP_OPERATION), manager.GetParamLong(UI_PIN_PP_DEVICE_TYPE));
        Create(nullptr, wxID_ANY, "");
        createWindow();
    }

    /// On the screen, with the keyboard.
    void Appear()
    {
        Show();
        Wait();
        CTestDisplay::Focus(CTestDisplay::WaitForWindow("PIN"));
        Look();
    }

    using CUIPinProviderWx::m_cacheTimer;
    using CUIPinProviderWx::m_controls;
    using CUIPinProviderWx::OnDetailsToggle;
    using CUIPinProviderWx::updateStatus;

    wxString GetStatus() const { return m_controls.statusText->GetLabel(); }
    wxTextCtrl* GetField(EPinEntry entry) const { return m_controls.entries[entry].field; }
    bool Asks(EPinEntry entry) const { return GetField(entry) != nullptr && GetField(entry)->GetParent()->IsShown(); }
};

void Speak(const wxString& language)
{
    auto* translations = new wxTranslations;
    wxTranslations::Set(translations);
    translations->SetLanguage(language);
    ASSERT_TRUE(translations->AddCatalog("uipinprovider")) << language;
}

/// Everything that is seen in a window, down to the last control.
void ListVisible(wxWindow* window, std::vector<wxWindow*>& list)
{
    for (wxWindow* child : window->GetChildren()) {
        if (!child->IsShown())
            continue;
        if (child->GetChildren().empty())
            list.push_back(child);
        ListVisible(child, list);
    }
}

/// On how many lines GTK draws a text: it breaks one that has too little room.
int CountLines(wxWindow* control)
{
    if (dynamic_cast<wxStaticText*>(control) == nullptr)
        return 1;
    void* layout = GetFunction<void*(void*)>("gtk_label_get_layout")(control->GetHandle());
    return GetFunction<int(void*)>("pango_layout_get_line_count")(layout);
}

/// How often this process holds a text in memory that it writes to; a literal doesn't count itself.
int CountInMemory(const char* text)
{
    const size_t length = strlen(text);
    int count = 0;
    CSecureBytes part(1 << 20); // wiped, because copies would count too
    std::ifstream maps("/proc/self/maps");
    const int memory = open("/proc/self/mem", O_RDONLY | O_CLOEXEC);
    for (std::string line; std::getline(maps, line);) {
        unsigned long start, end;
        char rights[5];
        if (sscanf(line.c_str(), "%lx-%lx %4s", &start, &end, rights) != 3 || strncmp(rights, "rw", 2) != 0 ||
            end - start > 64 << 20)
            continue;
        for (; start < end; start += part.size() - length + 1) {
            const ssize_t size =
                pread(memory, part.data(), std::min(part.size(), end - start), static_cast<off_t>(start));
            if (size <= 0)
                break;
            const CScopedWipe wipe(part.data(), size);
            const uint8_t* at = part.data();
            const uint8_t* const last = at + size;
            while ((at = static_cast<const uint8_t*>(memmem(at, last - at, text, length))) != nullptr) {
                ++count;
                at += length;
            }
        }
    }
    close(memory);
    return count;
}

constexpr uint32_t kAllWorkspaces = 0xFFFFFFFF;

uint32_t GetWorkspace(Display* display, Window window)
{
    Atom type;
    int format;
    unsigned long count, bytesLeft;
    unsigned char* data = nullptr;
    XGetWindowProperty(display, window, XInternAtom(display, "_NET_WM_DESKTOP", False), 0, 1, False, XA_CARDINAL, &type,
                       &format, &count, &bytesLeft, &data);
    const uint32_t workspace = data != nullptr ? *reinterpret_cast<uint32_t*>(data) : 0;
    XFree(data);
    return workspace;
}

class DialogWindow : public testing::Test
{
protected:
    DialogWindow() { CToolkit::Start(); }
};

} // namespace

TEST_F(DialogWindow, HasTheRowsOfItsMode)
{
    const struct
    {
        const char* mode;
        uint64_t operation;
        bool isPinPad;
        bool isCurrentKnown;
        bool hasCurrent;
        bool hasNew;
        bool hasCacheOption;
    } rows[] = {
        {"verify", UI_PIN_PP_OP_VERIFY, false, true, true, false, false},
        {"verify with a cache", UI_PIN_PP_OP_VERIFY | kCacheOffered, false, true, true, false, true},
        {"change", UI_PIN_PP_OP_CHANGE | kCacheOffered, false, true, true, true, false},
        {"unblock", UI_PIN_PP_OP_UNBLOCK, false, true, true, true, false},
        {"initialise", UI_PIN_PP_OP_INITIALIZE, false, false, false, true, false},
        {"initialise a known PIN", UI_PIN_PP_OP_INITIALIZE, false, true, true, true, false},
        {"PIN pad", UI_PIN_PP_OP_CHANGE | kCacheOffered, true, true, false, false, false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.mode);
        CTestManager manager(row.operation | kPin);
        manager.SetParam(UI_PIN_PP_DEVICE_TYPE, uint64_t{row.isPinPad});
        if (!row.isCurrentKnown)
            for (uint64_t id :
                 {UI_PIN_PP_VALUE_CURRENT_MIN_SIZE, UI_PIN_PP_VALUE_CURRENT_MAX_SIZE, UI_PIN_PP_VALUE_CURRENT_ATTAMPTS})
                manager.RemoveParam(id);
        CTestDialog dialog(manager);
        EXPECT_EQ(row.hasCurrent, dialog.Asks(PIN_ENTRY_CURRENT));
        EXPECT_EQ(row.hasNew, dialog.Asks(PIN_ENTRY_NEW));
        EXPECT_EQ(row.hasNew, dialog.Asks(PIN_ENTRY_CONFIRMATION));
        EXPECT_EQ(row.hasCacheOption, dialog.m_controls.cacheOption != nullptr);
        EXPECT_EQ(row.isPinPad, dialog.m_controls.padPrompt != nullptr);
        EXPECT_EQ(!row.isPinPad, dialog.m_controls.ok->IsShown());
    }
}

TEST_F(DialogWindow, CutsNothingOffInAnyLanguage)
{
    wxFileTranslationsLoader::AddCatalogLookupPathPrefix(CATALOGS);
    for (const char* language : {"cs", "de", "en_GB", "pl", "sk"}) {
        Speak(language);
        for (uint64_t operation : {kCachedPin, UI_PIN_PP_OP_CHANGE | kPin | kSignature, UI_PIN_PP_OP_UNBLOCK | kPin}) {
            SCOPED_TRACE(std::string(language) + " " + std::to_string(operation));
            CTestManager manager(operation);
            manager.SetParam(UI_CACHE_PIN_PP_REST_TIME, uint64_t{36000});
            CTestDialog dialog(manager);
            wxCommandEvent click;
            dialog.OnDetailsToggle(click);
            dialog.updateStatus(true);
            dialog.Show();
            Wait(std::chrono::milliseconds(30));

            EXPECT_TRUE(wxDisplay(&dialog).GetGeometry().Contains(dialog.GetScreenRect()));
            std::vector<wxWindow*> controls;
            ListVisible(&dialog, controls);
            EXPECT_GT(controls.size(), 20u);
            for (wxWindow* control : controls) {
                const wxRect place = control->GetScreenRect();
                const int text = control->GetTextExtent(control->GetLabel()).x;
                EXPECT_TRUE(text <= place.width || control->HasFlag(wxST_ELLIPSIZE_END)) << control->GetLabel();
                EXPECT_EQ(1, CountLines(control)) << control->GetLabel();
                EXPECT_TRUE(dialog.GetScreenRect().Contains(place)) << control->GetLabel();
                for (wxWindow* other : controls)
                    EXPECT_TRUE(other == control || !place.Intersects(other->GetScreenRect()))
                        << control->GetLabel() << " and " << other->GetLabel();
            }
        }
    }
    wxTranslations::Set(nullptr);
}

TEST_F(DialogWindow, KeepsThePinInOnePlaceOnly)
{
    CTestManager manager(UI_PIN_PP_OP_VERIFY | kPin);
    CTestDialog dialog(manager);
    dialog.Appear();
    Act("key 7 3 9 1 4 6 2 8");
    EXPECT_EQ(wxString(kMaskCharacter, 8), dialog.GetField(PIN_ENTRY_CURRENT)->GetValue());
    EXPECT_TRUE(dialog.m_controls.ok->IsEnabled());
    EXPECT_EQ(1, CountInMemory("73914628"));
    Act("key ctrl+a BackSpace");
    EXPECT_EQ(0, CountInMemory("73914628"));
}

TEST_F(DialogWindow, EditsTheValueWhereTheCursorIs)
{
    CTestManager manager(UI_PIN_PP_OP_VERIFY | kPin);
    CTestDialog dialog(manager);
    dialog.Appear();
    Act("type 1234");
    Act("key Left Left 9 8");
    EXPECT_EQ("129834", manager.GetCurrent());
    Act("key shift+Left shift+Left shift+Left 5 6");
    EXPECT_EQ("15634", manager.GetCurrent());
    Act("key Home Delete End BackSpace");
    EXPECT_EQ("563", manager.GetCurrent());
}

TEST_F(DialogWindow, TakesEnterForOkOrForTheFieldThatIsDueAndNeverForCancel)
{
    CTestManager manager(UI_PIN_PP_OP_CHANGE | kPin);
    CTestDialog dialog(manager);
    dialog.Appear();
    Act("key 1 2 3 Return 4 Return"); // too short at first
    EXPECT_TRUE(dialog.GetField(PIN_ENTRY_NEW)->HasFocus());
    Act("key 5 6 7 8 Return 5 6 7 9 Return BackSpace 8");
    EXPECT_EQ("", manager.decisions);
    Act("key Return Return"); // the second one finds empty fields
    EXPECT_EQ("OK 1234;", manager.decisions);
    EXPECT_EQ("Bad PIN value! Remaining attempts : 2", dialog.GetStatus());
    EXPECT_TRUE(dialog.GetField(PIN_ENTRY_CURRENT)->HasFocus());
}

TEST_F(DialogWindow, StaysWithItsMessageWhenADoubleEnterHasLockedThePin)
{
    for (const char* pause : {"0", "1"}) { // the second one: while a slow card checks the PIN
        CTestManager manager(UI_PIN_PP_OP_VERIFY | kPin);
        manager.SetParam(UI_PIN_PP_VALUE_CURRENT_ATTAMPTS, uint64_t{1});
        CTestDialog dialog(manager);
        dialog.Appear();
        Wait(std::chrono::milliseconds(1500)); // It is the last try.
        Act(std::string("key --delay 0 9 9 9 9 Return sleep ") + pause + " key Return");
        EXPECT_EQ("OK 9999;", manager.decisions);
        EXPECT_EQ("PIN is locked.", dialog.GetStatus());
        EXPECT_TRUE(dialog.m_controls.cancel->HasFocus());
    }
}

TEST_F(DialogWindow, AsksNothingOfTheCardForSomebodyWhoHasNotSeenIt)
{
    const struct
    {
        uint64_t operation;
        const char* early;
        const char* later;
        const char* decision;
        const char* left = ""; // in the first field
    } rows[] = {
        {UI_PIN_PP_OP_VERIFY | kPin, "1 2 3 4 Return", "1 2 3 4 Return", "OK 1234;"},
        {UI_PIN_PP_OP_VERIFY | kPin, "1 2 KP_3 4", "KP_5 6 7 8 Return 5 6 7 8 Return", "OK 5678;"}, // emptied first
        {UI_PIN_PP_OP_VERIFY | kPin, "1 2 Tab 3 4", "5 6 7 8 Return 5 6 7 8 Return", "OK 5678;"},
        {UI_PIN_PP_OP_CHANGE | kPin, "1 2 3 4 Tab", "5 6 7 8 Return 5 6 7 8 Return", "", "5678"}, // emptied, too
        {kCachedPin, "Return", "Return", "OK ;"},
        {kCachedPin, "space", "space", "OK ;"},
        {kCachedPin, "KP_1 KP_2 Return", "Return", "OK ;"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(std::string(row.early) + ", " + row.later);
        CTestManager manager(row.operation);
        CTestDialog dialog(manager);
        dialog.Show();
        GetFunction<void(void*)>("gdk_display_flush")(GetFunction<void*()>("gdk_display_get_default")());
        // However busy the machine is, the dialog finds the keys right behind the keyboard.
        Act(std::string("search --sync --onlyvisible --name PIN windowfocus --sync key --delay 0 ") + row.early);
        Wait(std::chrono::milliseconds(1800)); // Until then somebody may still be typing.
        EXPECT_EQ("", manager.decisions);
        Act(std::string("key --delay 0 ") + row.later + " 5 6 7 8 Return"); // The refusal can't have been seen, either.
        Look(); // A button that is pressed by key takes a while.
        EXPECT_EQ(row.decision, manager.decisions);
        EXPECT_EQ(row.left, manager.GetCurrent());
        EXPECT_EQ(wxString(kMaskCharacter, strlen(row.left)), dialog.GetField(PIN_ENTRY_CURRENT)->GetValue());
    }
}

TEST_F(DialogWindow, IsNotConfirmedByAKeyThatIsStillHeldFromBefore)
{
    for (const char* key : {"Return", "KP_Enter", "space"}) {
        CTestManager manager(kCachedPin);
        CTestDialog dialog(manager);
        ReadCommand(std::string("xdotool keydown ") + key);
        dialog.Show();
        Wait(std::chrono::milliseconds(1500));
        Act(std::string("keyup ") + key);
        EXPECT_EQ("", manager.decisions) << key;
    }
}

TEST_F(DialogWindow, TellsTheArrowKeysOfAListFromThoseThatLeadToCancel)
{
    const std::pair<const char*, const char*> rows[] = {
        {"Down Return", ""}, {"Left Return", ""}, {"Right Return", "Cancel;"}};
    for (const auto& [keys, decision] : rows) {
        CTestManager manager(kCachedPin);
        CTestDialog dialog(manager);
        dialog.Appear();
        Act(std::string("key ") + keys);
        Look();
        EXPECT_EQ(decision, manager.decisions) << keys;
    }
}

TEST_F(DialogWindow, HearsSomebodyWhoHasOnlySilencedTheirScreenReader)
{
    CTestManager manager(UI_PIN_PP_OP_VERIFY | kPin);
    CTestDialog dialog(manager);
    dialog.Show();
    Wait();
    Act("key Control_L");
    Look();
    Act("key 1");
    EXPECT_EQ("1", manager.GetCurrent());
}

TEST_F(DialogWindow, CancelsOnlyWhenToldTo)
{
    CTestManager manager(UI_PIN_PP_OP_VERIFY | kPin | kSignature | kCacheOffered);
    CTestDialog dialog(manager);
    dialog.Appear();
    Act("key 1 Return KP_Enter Tab Return"); // the last one on the check box
    EXPECT_EQ("", manager.decisions);
    dialog.m_controls.cancel->SetFocus();
    for (const char* key : {"space", "Return", "Escape"}) {
        Wait(std::chrono::milliseconds(700)); // Sooner it would be a double press.
        Act(std::string("key ") + key);
        EXPECT_EQ("Cancel;", std::exchange(manager.decisions, "")) << key;
    }
}

TEST_F(DialogWindow, CutsNoNewPinThatIsTooLong)
{
    CTestManager manager(UI_PIN_PP_OP_CHANGE | kPin);
    CTestDialog dialog(manager);
    dialog.Appear();
    Act("type 1234");
    Act("key Tab 1 2 3 4 5 6 7 8 9 0");
    EXPECT_EQ("The new value of PIN is too long.", dialog.GetStatus());
    Act("key Tab 1 2 3 4 5 6 7 8 9 0");
    EXPECT_EQ("The new value of PIN is too long.", dialog.GetStatus());
    EXPECT_FALSE(dialog.m_controls.ok->IsEnabled());
    Act("key BackSpace BackSpace shift+Tab End BackSpace BackSpace");
    EXPECT_EQ("The entered value can be used.", dialog.GetStatus());
    EXPECT_TRUE(dialog.m_controls.ok->IsEnabled());
}

TEST_F(DialogWindow, TakesAPastedPinWithoutWhatStoodBehindIt)
{
    CTestManager manager(UI_PIN_PP_OP_VERIFY | kPin);
    CTestDialog dialog(manager);
    dialog.Appear();
    Act("key 5 Left"); // what is typed next goes before it
    const wxClipboardLocker clipboard;
    for (const wchar_t* text : {L"1é \n", L"3\n4"}) { // the second one is refused
        wxTheClipboard->SetData(new wxTextDataObject(text));
        Act("key ctrl+v");
        Wait();
        EXPECT_EQ("1é5", manager.GetCurrent());
        EXPECT_EQ(wxString(kMaskCharacter, 3), dialog.GetField(PIN_ENTRY_CURRENT)->GetValue());
    }
    Act("key 3");
    EXPECT_EQ("1é35", manager.GetCurrent());
}

TEST_F(DialogWindow, WarnsOfAnythingButDigits)
{
    CTestManager manager(UI_PIN_PP_OP_VERIFY | kPin);
    CTestDialog dialog(manager);
    dialog.Appear();
    Act("key plus");
    EXPECT_EQ("Not only digits! The value of PIN is too short.", dialog.GetStatus());
    Act("key 2 3 4");
    EXPECT_EQ("Not only digits!", dialog.GetStatus());
    EXPECT_TRUE(dialog.m_controls.ok->IsEnabled());
    Act("key Home Delete 1");
    EXPECT_EQ("The entered value can be used.", dialog.GetStatus());
}

TEST_F(DialogWindow, FailsOnceWhenItWasStoppedBeforeItRan)
{
    for (const uint64_t stop : {UI_PIN_PP_EVENT_FORCE_STOP, UI_PIN_PP_EVENT_PINPAD_FINISH}) {
        CTestManager manager(UI_PIN_PP_OP_VERIFY | kPin);
        manager.SetParam(UI_PIN_PP_TIMEOUT, uint64_t{1});
        CUIPinProviderWx dialog;
        ASSERT_TRUE(dialog.Open(&manager));
        dialog.OnEvent(stop, uint64_t{0});
        wxTheApp->ProcessPendingEvents();

        CRecordingLog log;
        int result = UI_PIN_PP_RESULT_UNKNOWN;
        EXPECT_FALSE(dialog.Exec(&result));
        EXPECT_EQ(kNteFail, dialog.GetLastError());
        EXPECT_NE(std::string::npos, log.GetText().find("Internal mutex is already locked!\n"));
        EXPECT_TRUE(dialog.Exec(&result));
        EXPECT_EQ(UI_PIN_PP_RESULT_TIMEOUT, result);
        EXPECT_NE(std::string::npos, log.GetText().find("Internal mutex locked!\n"));
    }
}

TEST_F(DialogWindow, ShowsItsDetailsByKeyboard)
{
    CTestManager manager(UI_PIN_PP_OP_VERIFY | kPin);
    CTestDialog dialog(manager);
    dialog.Appear();
    Act("type 123"); // makes Cancel the default button
    Act("key Tab Tab Return");
    EXPECT_TRUE(dialog.m_controls.detailsLine->IsShown());
    Act("key space");
    EXPECT_FALSE(dialog.m_controls.detailsLine->IsShown());
}

TEST_F(DialogWindow, LetsTheUserTypeInsteadOfUsingTheCachedPin)
{
    CTestManager manager(kCachedPin);
    manager.SetParam(UI_CACHE_PIN_PP_REST_ATTEMPTS, uint64_t{0xFFFFFFFF}); // no limit
    CTestDialog dialog(manager);
    dialog.Appear();
    EXPECT_EQ("Use QPIN from internal cache", dialog.m_controls.cacheLine->GetLabel());
    EXPECT_FALSE(dialog.Asks(PIN_ENTRY_CURRENT));
    EXPECT_TRUE(dialog.m_controls.ok->HasFocus());
    EXPECT_EQ(1u, manager.GetParamLong(UI_CACHE_PIN_PP_ACTIVE));

    Act("key shift+Tab space"); // to the check box
    EXPECT_TRUE(dialog.GetField(PIN_ENTRY_CURRENT)->HasFocus());
    EXPECT_FALSE(dialog.m_controls.ok->IsEnabled());
    EXPECT_EQ(0u, manager.GetParamLong(UI_CACHE_PIN_PP_ACTIVE));
    Act("type 1234");
    EXPECT_EQ("1234", manager.GetCurrent());
    EXPECT_TRUE(dialog.m_controls.ok->IsEnabled());

    Act("key Tab space"); // and back again
    EXPECT_EQ("", manager.GetCurrent());
    EXPECT_FALSE(dialog.Asks(PIN_ENTRY_CURRENT));
    EXPECT_TRUE(dialog.m_controls.ok->HasFocus());
}

TEST_F(DialogWindow, OutlivesDigitsForAFieldThatHasGone)
{
    CTestManager manager(kCachedPin);
    CTestDialog dialog(manager);
    dialog.Appear();
    Act("key shift+Tab 1 space 1 2 Tab space"); // unticks the box and ticks it again
    Wait(std::chrono::milliseconds(1300));
    Act("key 5");
    EXPECT_TRUE(dialog.m_controls.ok->HasFocus());
}

TEST_F(DialogWindow, TicksTheBoxOfAClickedText)
{
    CTestManager manager(UI_PIN_PP_OP_VERIFY | kPin | kSignature | kCacheOffered);
    CTestDialog dialog(manager);
    dialog.Appear();
    const wxPoint text = dialog.m_controls.cacheOptionText->GetScreenPosition() + wxPoint(9, 9);
    for (const bool isTicked : {true, false}) {
        Act("mousemove " + std::to_string(text.x) + " " + std::to_string(text.y) + " click 1");
        EXPECT_EQ(isTicked, dialog.m_controls.cacheOption->GetValue());
        EXPECT_EQ(isTicked, manager.GetParamLong(UI_CACHE_PIN_PP_ACTIVE) == 1);
    }
}

TEST_F(DialogWindow, AsksForThePinWhenTheCachedOneHasExpired)
{
    CTestManager manager(kCachedPin);
    manager.SetParam(UI_CACHE_PIN_PP_REST_TIME, uint64_t{2});
    CTestDialog dialog(manager);
    dialog.Appear();
    Wait(std::chrono::milliseconds(2200));
    EXPECT_TRUE(dialog.GetField(PIN_ENTRY_CURRENT)->HasFocus());
    EXPECT_FALSE(dialog.m_controls.ok->IsEnabled());
    Act("type 1234");
    EXPECT_TRUE(dialog.m_controls.ok->IsEnabled());
}

TEST_F(DialogWindow, KeepsWhatIsBeingTypedWhenTheCachedPinExpires)
{
    CTestManager manager(kCachedPin);
    CTestDialog dialog(manager);
    dialog.Appear();
    Act("key shift+Tab space 1 2"); // to the check box
    dialog.m_cacheTimer.StartOnce(1);
    Wait();
    EXPECT_EQ(0u, manager.GetParamLong(UI_PIN_PP_OPERATION) & UI_PIN_PP_FLAG_CACHE_VALID);
    Act("key 3 4");
    EXPECT_EQ("1234", manager.GetCurrent());
}

TEST_F(DialogWindow, TakesNothingMoreForALockedPin)
{
    const struct
    {
        uint64_t operation;
        const char* message;
    } rows[] = {
        {UI_PIN_PP_OP_CHANGE | kPin, "PIN is locked."},
        {UI_PIN_PP_OP_UNBLOCK | kPin, "PUK is locked."},
        {kCachedPin, "PIN is locked."},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.operation);
        CTestManager manager(row.operation);
        manager.SetParam(UI_PIN_PP_VALUE_CURRENT_ATTAMPTS, uint64_t{0});
        CTestDialog dialog(manager);
        dialog.Appear();
        Act("type 1234");
        EXPECT_EQ(row.message, dialog.GetStatus());
        EXPECT_EQ("", manager.GetCurrent());
        EXPECT_FALSE(dialog.m_controls.ok->IsEnabled());
        EXPECT_TRUE(dialog.m_controls.cancel->HasFocus());
        if (dialog.m_controls.cacheOption != nullptr) {
            Act("key shift+Tab space"); // to the check box
            EXPECT_EQ(row.message, dialog.GetStatus());
        }
    }
}

TEST_F(DialogWindow, CarriesItsImages)
{
    const struct
    {
        const char* name;
        wxSize size;
    } rows[] = {
        {"logo.png", {131, 30}},    {"qstatus.png", {25, 40}},     {"pinpad.png", {20, 20}},
        {"info.png", {20, 20}},     {"ok.png", {20, 20}},          {"warning.png", {20, 20}},
        {"error.png", {20, 20}},    {"arrow.png", {11, 15}},       {"arrow_null.png", {11, 15}},
        {"down.png", {15, 15}},     {"up.png", {15, 15}},          {"operation.png", {20, 20}},
        {"launcher.png", {32, 32}}, {"application.png", {20, 20}}, {"card.png", {20, 20}},
    };
    for (const auto& row : rows)
        EXPECT_EQ(row.size, GetBitmapResource(row.name).GetSize()) << row.name;
    EXPECT_FALSE(GetBitmapResource("OK.png").IsOk());
}

TEST_F(DialogWindow, LeavesItsPlaceToAWindowManagerAndIsOnAllWorkspaces)
{
    Display* display = XOpenDisplay(nullptr);
    const Window root = DefaultRootWindow(display);
    const Atom sign = XInternAtom(display, "_NET_SUPPORTING_WM_CHECK", False);
    for (const bool isManaged : {false, true}) {
        SCOPED_TRACE(isManaged);
        if (isManaged)
            XChangeProperty(display, root, sign, XA_WINDOW, 32, PropModeReplace,
                            reinterpret_cast<const unsigned char*>(&root), 1);
        XSync(display, False);
        CTestManager manager(UI_PIN_PP_OP_VERIFY | kPin);
        CTestDialog dialog(manager);
        dialog.Show();
        Wait();
        EXPECT_EQ(isManaged, dialog.GetPosition() == wxPoint(0, 0)); // where nobody has moved it
        EXPECT_EQ(kAllWorkspaces, GetWorkspace(display, std::stoul(CTestDisplay::WaitForWindow("PIN"))));
    }
    XDeleteProperty(display, root, sign);
    XCloseDisplay(display);
}

TEST_F(DialogWindow, TakesTheKeyboardWhereNoWindowManagerGivesIt)
{
    Display* display = XOpenDisplay(nullptr);
    const Window kiosk = XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 800, 800, 0, 0, 0);
    XMapWindow(display, kiosk);
    XSetInputFocus(display, kiosk, RevertToParent, CurrentTime);
    XSync(display, False);
    CTestManager manager(UI_PIN_PP_OP_VERIFY | kPin);
    CTestDialog dialog(manager);
    dialog.Show();
    Look();
    Act("type 1234");
    EXPECT_EQ("1234", manager.GetCurrent());
    XCloseDisplay(display);
}

TEST_F(DialogWindow, IsFoundByItsProcess)
{
    CTestManager manager(UI_PIN_PP_OP_VERIFY | kPin);
    CTestDialog dialog(manager);
    dialog.Appear();

    const pid_t flicker = fork(); // opens and closes windows all the time
    if (flicker == 0) {
        Display* display = XOpenDisplay(nullptr);
        for (;;) {
            const Window window = XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 9, 9, 0, 0, 0);
            XSync(display, False);
            XDestroyWindow(display, window);
        }
    }
    for (int i = 0; i < 500; ++i)
        ASSERT_EQ("PIN verification", GetProcessWindowTitle(getpid()));
    EXPECT_EQ("", GetProcessWindowTitle(flicker));
    kill(flicker, SIGKILL);
    waitpid(flicker, nullptr, 0);

    const std::string display = getenv("DISPLAY");
    unsetenv("DISPLAY");
    EXPECT_EQ("", GetProcessWindowTitle(getpid()));
    setenv("DISPLAY", display.c_str(), 1);
}
