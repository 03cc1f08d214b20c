/// The PIN-entry program: started by a card module for one conversation.
#pragma once

#include <wx/app.h>

/// The only event loop is the dialog's own; the toolkit's main loop never runs.
class wxMainApp : public wxApp
{
public:
    wxMainApp();
    ~wxMainApp() override;

    void OnInitCmdLine(wxCmdLineParser& parser) override;
    bool OnCmdLineParsed(wxCmdLineParser& parser) override;
    /// Holds the conversation. Always false: the program has then done its work.
    bool OnInit() override;
    int OnExit() override;

private:
    long m_caller = 0; // the card module's process
    wxString m_customer;
};
