/// The PIN dialog as a provider: its language, its window and its run.
#include "pinui/generation.h"
#include "uipinprovider/pin_dialog.h"

#include "common/bytes/path_text.h"
#include "common/log/log.h"
#include "pinui/ui_pin_manager_core.h"
#include "uipinprovider/caller_window.h"
#include "uipinprovider/catalog_language.h"
#include "uipinprovider/gtk_calls.h"
#include "uipinprovider/images/window_icon.xpm"

#include <csignal>
#include <unistd.h>
#include <utility>
#include <wx/app.h>
#include <wx/icon.h>
#include <wx/intl.h>
#include <wx/sizer.h>
#include <wx/translation.h>

namespace {

constexpr const char* kSharedCatalogs = "/usr/share/locale";
constexpr size_t kNewValueRoom = 256; // more than anybody types

/// Null when the system's language is none that the toolkit knows.
const char* ChooseCatalog(const char* requested)
{
    LogPrint(LOG_INFO, "Requested language : %s\n", requested != nullptr ? requested : "");
    if (requested != nullptr)
        return GetRequestedCatalog(requested);
    const wxLanguageInfo* system = wxLocale::GetLanguageInfo(wxLocale::GetSystemLanguage());
    if (system == nullptr)
        return nullptr;
    LogPrint(LOG_INFO, "System language  : %s\n", system->CanonicalName.utf8_str().data());
    return GetSystemCatalog(system->CanonicalName.utf8_str());
}

/// The texts need no locale of the system: theirs is often not installed. Without a catalogue they are English.
void LoadCatalog(const char* language)
{
    LogPrint(LOG_INFO, "Catalog language : %s\n", language);
    const std::string program = GetProcessPath(0);
    LogPrint(LOG_INFO, "Current process  : %s\n", program.c_str());
    const char* name = GetFileName(program.c_str());
    LogPrint(LOG_INFO, "Current app      : %s\n", name);

    wxString ownCatalogs = wxString::FromUTF8(program);
    ownCatalogs.Replace(wxString::FromUTF8(name), "locale");
    for (const wxString& path : {ownCatalogs, wxString(kSharedCatalogs)}) {
        LogPrint(LOG_INFO, "Catalog path     : %s\n", path.utf8_str().data());
        wxFileTranslationsLoader::AddCatalogLookupPathPrefix(path);
    }
    LogPrint(LOG_INFO, "Catalog name     : %s\n", name);
    auto* translations = new wxTranslations; // the toolkit's from now on
    wxTranslations::Set(translations);
    translations->SetLanguage(language);
    translations->AddCatalog(wxString::FromUTF8(name));
}

} // namespace

CUIPinProviderWx::CUIPinProviderWx(wxWindow* parentWindow, int caller)
    : CUIPinProvider(false), m_entryTimer(this, TIMER_ENTRY), m_padTimer(this, TIMER_PIN_PAD),
      m_cacheTimer(this, TIMER_CACHE), m_countdownTimer(this, TIMER_COUNTDOWN), m_parentWindow(parentWindow),
      m_caller(caller)
{
    LogEnter("CUIPinProviderWx::CUIPinProviderWx(%p,0x%.8x)\n", parentWindow, caller);
    bindEvents();
    LogLeave("CUIPinProviderWx::CUIPinProviderWx( )\n");
}

CUIPinProviderWx::~CUIPinProviderWx()
{
    LogEnter("CUIPinProviderWx::~CUIPinProviderWx()\n");
    LogLeave("CUIPinProviderWx::~CUIPinProviderWx( )\n");
}

bool CUIPinProviderWx::Open(CUIPinManagerCore* manager)
{
    LogEnter("CUIPinProviderWx::Open(%p)\n", manager);
    if (manager != nullptr) {
        if (const char* language = ChooseCatalog(manager->GetParamString(UI_PIN_PP_LANGUAGE)))
            LoadCatalog(language);
        m_manager = manager;
    }
    LogLeave("CUIPinProviderWx::Open( %s )\n", TrueFalseCapitals(manager != nullptr));
    return Report(manager != nullptr ? 0 : kErrorInvalidParameter);
}

bool CUIPinProviderWx::Exec(int* result)
{
    LogEnter("CUIPinProviderWx::Exec(%p)\n", result);
    uint64_t error = 0;
    CUIPinManagerCore* manager = m_manager;
    if (manager == nullptr) {
        LogPrint(LOG_ERROR, "Invalid manager's handle ( %p )\n", manager);
        error = kErrorInvalidData;
    } else {
        if (takeRunGuard()) {
            error = runWindow(result);
        } else {
            LogPrint(LOG_WARNING, "Internal mutex is already locked!\n");
            error = kNteFail;
        }
        m_isRunGuardTaken = false;
    }
    LogLeave("CUIPinProviderWx::Exec( %s )\n", TrueFalseCapitals(error == 0));
    return Report(error);
}

bool CUIPinProviderWx::takeRunGuard()
{
    if (std::exchange(m_isRunGuardTaken, true))
        return false;
    LogPrint(LOG_INFO, "Internal mutex locked!\n");
    return true;
}

uint64_t CUIPinProviderWx::getOperationWord() const
{
    return m_manager.load()->GetParamLong(UI_PIN_PP_OPERATION) & kPinuiGeneration.knownOperationBits;
}

uint64_t CUIPinProviderWx::runWindow(int* result)
{
    if (GetHandle() != nullptr)
        return kNteFail; // The window can be made only once.
    const CUIPinManagerCore& manager = *m_manager;
    m_mode = pin_dialog_mode(getOperationWord(), manager.GetParamLong(UI_PIN_PP_DEVICE_TYPE));
    m_timeout = manager.GetParamLong(UI_PIN_PP_TIMEOUT);
    const long closeBox = m_mode.isPinPad ? 0 : wxCLOSE_BOX;
    if (!Create(m_parentWindow, wxID_ANY, "", wxDefaultPosition, wxSize(350, 600),
                wxCAPTION | wxSYSTEM_MENU | wxSTAY_ON_TOP | wxTAB_TRAVERSAL | closeBox))
        return kErrorCanNotComplete;
    createWindow();
    signal(SIGALRM, SIG_DFL); // The application may have it ignored.
    restartEntryTimer();
    LogPrint(LOG_INFO, "Call 'ShowModal'.\n");
    *result = ShowModal();
    alarm(0);
    return 0;
}

void CUIPinProviderWx::createWindow()
{
    initControls();
    createControls();
    updateControls();
    if (m_controls.entries[PIN_ENTRY_NEW].field != nullptr)
        for (CSecureBytes& value : m_newValues)
            value.assign(kNewValueRoom, 0);
    if (wxSizer* sizer = GetSizer())
        sizer->SetSizeHints(this); // fits the window too
    if (!HasWindowManager()) {
        // As in a kiosk. It would lie in the corner, and the program below would get the PIN.
        CentreOnScreen();
        Bind(wxEVT_SHOW, [this](wxShowEvent&) { TakeKeyboard(this); });
    }
    PutOnAllWorkspaces(this);
    wxTheApp->SetTopWindow(this);
    SetIcon(wxIcon(window_icon));
}

bool CUIPinProviderWx::Close(bool force)
{
    LogEnter("CUIPinProviderWx::Close(%s)\n", TrueFalse(force));
    endRun(UI_PIN_PP_RESULT_CANCEL);
    for (wxTimer* timer : {&m_entryTimer, &m_padTimer, &m_cacheTimer, &m_countdownTimer})
        timer->Stop();
    for (CSecureBytes& value : m_newValues)
        CSecureBytes().swap(value);
    LogLeave("CUIPinProviderWx::Close( %s )\n", "TRUE");
    return true;
}

// --- Notifications: they come on another thread, which may only queue them.

void CUIPinProviderWx::OnEvent(uint64_t id, uint64_t value)
{
    LogEnter("CUIPinProviderWx::OnEvent(0x%.8lx,0x%.8lx)\n", id, value);
    auto* event = new wxThreadEvent;
    event->SetPayload(wxChannelData(id, value));
    QueueEvent(event);
    LogLeave("CUIPinProviderWx::OnEvent( )\n");
}

void CUIPinProviderWx::OnEvent(uint64_t id, const char* text)
{
    LogEnter("CUIPinProviderWx::OnEvent(0x%.8lx,%p)\n", id, text);
    LogLeave("CUIPinProviderWx::OnEvent( )\n");
}

void CUIPinProviderWx::OnEvent(uint64_t id, const void* data, uint64_t length)
{
    LogEnter("CUIPinProviderWx::OnEvent(0x%.8lx,%p,0x%.8lx)\n", id, data, length);
    LogLeave("CUIPinProviderWx::OnEvent( )\n");
}
