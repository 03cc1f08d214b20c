#include "uipinprovider/main_app.h"

#include "common/edition.h"
#include "common/log/log.h"
#include "uipinprovider/comm_ui_pin_manager.h"
#include "uipinprovider/generation.h"
#include "uipinprovider/pin_dialog.h"
#include "uipinprovider/program_log.h"

#include <clocale>
#include <cstdlib>
#include <string>
#include <sys/prctl.h>
#include <wx/cmdline.h>
#include <wx/image.h>
#include <wx/log.h>

namespace {

constexpr const char* kCallerOption = "caller";
constexpr const char* kCustomerOption = "customer";
constexpr const char* kCustomer = "MD"; // the only one

/// For GTK. Somebody's own settings stay.
void ChooseDisplay()
{
    setenv("GDK_GL", "disable", 0); // looking for OpenGL takes longer than the rest of the start
    // Only X11 keeps the dialog on top; GNOME and KDE bring it along with Wayland. A caller without WAYLAND_DISPLAY, as
    // over ssh, gets no Wayland at all: GTK would find the same user's desktop, which may be far away and locked.
    setenv("GDK_BACKEND", getenv("WAYLAND_DISPLAY") != nullptr ? "x11,wayland" : "x11", 0);
}

} // namespace

wxMainApp::wxMainApp()
{
    prctl(PR_SET_DUMPABLE, 0); // A core file could hold the PIN.
    OpenProgramLog();
    LogPrint(LOG_INFO, "**** START %s v [%s] ****\n", kEdition.moduleName, kProgramGeneration.version);
    LogEnter("wxMainApp::wxMainApp()\n");
    ChooseDisplay();
    setlocale(LC_MESSAGES, ""); // for GTK's own texts, as in the menu of an entry field
    LogLeave("wxMainApp::wxMainApp( )\n");
}

wxMainApp::~wxMainApp()
{
    LogEnter("wxMainApp::~wxMainApp()\n");
    LogLeave("wxMainApp::~wwxMainApp( )\n");
    LogPrint(LOG_INFO, "**** STOP %s v [%s] ****\n", kEdition.moduleName, kProgramGeneration.version);
    CloseProgramLog();
}

void wxMainApp::OnInitCmdLine(wxCmdLineParser& parser)
{
    LogEnter("wxMainApp::OnInitCmdLine(%p)\n", &parser);
    parser.SetSwitchChars("-");
    parser.AddOption("i", kCallerOption, "Calling process ID", wxCMD_LINE_VAL_NUMBER);
    parser.AddOption("c", kCustomerOption, "Customer name", wxCMD_LINE_VAL_STRING);
    LogLeave("wxMainApp::OnInitCmdLine( )\n");
}

bool wxMainApp::OnCmdLineParsed(wxCmdLineParser& parser)
{
    LogEnter("wxMainApp::OnCmdLineParsed(%p)\n", &parser);
    bool isAccepted = parser.Found(kCallerOption, &m_caller) && m_caller >= 1 && m_caller <= INT32_MAX;
    if (isAccepted)
        LogPrint(LOG_INFO, "Caller ID: %ld ( 0x%.8lx )\n", m_caller, m_caller);
    else
        LogPrint(LOG_ERROR, "Caller ID not found!\n");

    wxString customer;
    if (parser.Found(kCustomerOption, &customer)) {
        if (customer == kCustomer) {
            LogPrint(LOG_INFO, "Customer : %s\n", kCustomer);
            m_customer = customer;
        } else {
            LogPrint(LOG_ERROR, "Unsupported customer (%s)\n", customer.ToAscii().data());
            isAccepted = false;
        }
    }
    LogLeave("wxMainApp::OnInit( %s )\n", TrueFalse(isAccepted));
    return isAccepted;
}

bool wxMainApp::OnInit()
{
    LogEnter("wxMainApp::OnInit()\n");
    if (wxApp::OnInit()) {
        // The toolkit would show its complaints in windows of its own, and wait for somebody to close them.
        wxSetAssertHandler(nullptr);
        wxLog::EnableLogging(false);
        wxImage::AddHandler(new wxPNGHandler);

        CUIPinProviderWx dialog(nullptr, static_cast<int>(m_caller));
        CCommUIPinManager manager; // ends before its dialog
        manager.SetParam(COMM_PROVIDER_PARAM_CALLER_ID, std::to_string(m_caller).c_str());
        if (!m_customer.empty())
            manager.SetParam(COMM_PROVIDER_PARAM_CUSTOMER, kCustomer);
        manager.Run(&dialog);
    }
    LogLeave("wxMainApp::OnInit( %s )\n", TrueFalse(false));
    return false;
}

int wxMainApp::OnExit()
{
    LogEnter("wxMainApp::OnExit()\n");
    const int result = wxApp::OnExit();
    LogLeave("wxMainApp::OnExit( %d )\n", result);
    return result;
}
