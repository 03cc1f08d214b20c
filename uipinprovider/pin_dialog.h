/// The window that asks for PINs. It is at the same time the provider that the program's PIN manager drives.
#pragma once

#include "common/secure_bytes.h"
#include "pinui/ui_pin_provider.h"
#include "uipinprovider/dialog_mode.h"

#include <wx/bitmap.h>
#include <wx/dialog.h>
#include <wx/intl.h>
#include <wx/thread.h>
#include <wx/timer.h>

class wxButton;
class wxCheckBox;
class wxSizer;
class wxStaticBitmap;
class wxStaticText;
class wxTextCtrl;

/// A notification of the card module on its way to the window: the payload of a wxEVT_CHANNEL_NOTIFY.
class wxChannelData
{
public:
    explicit wxChannelData(uint64_t id = 0, uint64_t value = 0) : m_id(id), m_value(value) {}
    uint64_t GetId() const { return m_id; }
    uint64_t GetValue() const { return m_value; }

private:
    uint64_t m_id;
    uint64_t m_value;
};

wxDECLARE_EVENT(wxEVT_PIN_ENTRY_TIMER_START, wxCommandEvent);
wxDECLARE_EVENT(wxEVT_PIN_PAD_TIMER_START, wxCommandEvent);
wxDECLARE_EVENT(wxEVT_PIN_PAD_FINISH, wxCommandEvent);
wxDECLARE_EVENT(wxEVT_FORCE_STOP, wxCommandEvent);
wxDECLARE_EVENT(wxEVT_CHANNEL_NOTIFY, wxThreadEvent);

/// The values that a dialog can ask for, in the order of their rows.
enum EPinEntry
{
    PIN_ENTRY_CURRENT,
    PIN_ENTRY_NEW,
    PIN_ENTRY_CONFIRMATION,
    PIN_ENTRY_COUNT,
};

/// The controls that change after they were made; null where the dialog has none.
struct pin_dialog_controls
{
    struct entry_row
    {
        wxTextCtrl* field = nullptr; // mask characters only, never the value
        wxStaticBitmap* arrow = nullptr;
        wxStaticText* label = nullptr;
    };

    wxStaticBitmap* signatureMark = nullptr;
    wxStaticText* padPrompt = nullptr;
    entry_row entries[PIN_ENTRY_COUNT];
    wxSizer* currentRow = nullptr; // shown in turn with the cache row
    wxSizer* cacheRow = nullptr;
    wxStaticText* cacheLine = nullptr;
    wxStaticBitmap* statusIcon = nullptr;
    wxStaticText* statusText = nullptr;
    wxCheckBox* cacheOption = nullptr;
    wxStaticText* cacheOptionText = nullptr;
    wxButton* ok = nullptr;
    wxButton* cancel = nullptr;

    wxStaticBitmap* detailsButton = nullptr;
    wxWindow* detailsLabel = nullptr;
    wxWindow* detailsLine = nullptr;
    wxSizer* details = nullptr;
    wxStaticText* operationHeading = nullptr;
    wxStaticText* operationName = nullptr;
    wxStaticText* applicationHeading = nullptr;
    wxStaticText* callerProgram = nullptr;
    wxStaticText* callerTitle = nullptr;
    wxStaticText* cardHeading = nullptr;
    wxStaticText* cardNumberCaption = nullptr;
    wxStaticText* cardNumber = nullptr;
    wxStaticText* readerCaption = nullptr;
    wxStaticText* readerName = nullptr;
};

/// Order of use: Open, Exec, Close, all on the main thread; OnEvent from any.
class CUIPinProviderWx : public CUIPinProvider, public wxDialog
{
public:
    /// The caller is the process that the card module lives in.
    explicit CUIPinProviderWx(wxWindow* parentWindow = nullptr, int caller = 0);
    ~CUIPinProviderWx() override;

    // --- The provider (pin_dialog_run.cpp)

    bool Open(CUIPinManagerCore* manager) override;
    bool Close(bool force) override;
    bool Exec(int* result) override;

    void OnEvent(uint64_t id, uint64_t value) override;
    void OnEvent(uint64_t id, const char* text) override;
    void OnEvent(uint64_t id, const void* data, uint64_t length) override;

protected:
    /// Cuts the value behind its last character; `length` gets the room that it had. False without a value.
    bool trimParamValue(uint64_t id, uint64_t* length);

    // --- Events and timers (pin_dialog_events.cpp)

    enum ETimer
    {
        TIMER_ENTRY = 1, // the user takes too long
        TIMER_PIN_PAD,   // a message of the PIN pad has been read
        TIMER_CACHE,     // the cached PIN ends
        TIMER_COUNTDOWN, // a second of it has passed
    };

    void OnInitDialog(wxInitDialogEvent& event);
    void OnCloseWindow(wxCloseEvent& event);
    void OnKeyDown(wxKeyEvent& event);
    void OnPinEntryTimeout(wxTimerEvent& event);
    void OnPinEntryTimerStart(wxCommandEvent& event);
    void OnPinPadTimerStart(wxCommandEvent& event);
    void OnPinPadFinish(wxCommandEvent& event);
    void OnForceStop(wxCommandEvent& event);
    void OnChannelNotifyEvent(wxThreadEvent& event);
    void OnOkClick(wxCommandEvent& event);
    void OnCancelClick(wxCommandEvent& event);

    // --- The rows that the mode needs (pin_dialog_layout.cpp). Frames and lines are windows too: nothing is painted.

    void initControls();
    bool createControls();

    // --- Texts, images and states (pin_dialog_state.cpp)

    void updateControls();
    /// The tries left; `refused` when a value has just cost one.
    void updateStatus(bool refused);
    /// Counts the rows from 1.
    void markActiveField(uint64_t row);
    void showStatus(const wxBitmap& icon, const wxString& text);
    /// The enabled OK button is the default button, otherwise Cancel is.
    void enableOk(bool enable, const wxColour& background);
    void showCacheTime(int seconds);

    // --- Entry fields, cache option, details (pin_dialog_entry.cpp)

    void OnFieldText(wxCommandEvent& event);
    void OnCacheOption(wxCommandEvent& event);
    void OnDetailsToggle(wxCommandEvent& event);
    void validateEntry(int control);

    /// Empties the fields on the screen; the values stay.
    void clearFields();
    /// Overwrites the values with zeros and keeps their room.
    void wipeValues();
    /// To the first entry field; to Cancel when there is none.
    void focusEntry();

    // --- State

    pin_dialog_mode m_mode;         // from Exec on
    uint64_t m_timeout = 0;         // milliseconds; 0: none
    pin_dialog_controls m_controls; // owned by the window
    CSecureBytes m_confirmation;    // as long as UI_PIN_PP_VALUE_NEW, where the other copy is
    wxString m_pendingStatus;       // a message of the PIN pad that the next key takes away
    int m_cacheSeconds = 0;         // for which a cached PIN stays valid
    bool m_areDetailsShown = false;

    wxTimer m_entryTimer;
    wxTimer m_padTimer;
    wxTimer m_cacheTimer;
    wxTimer m_countdownTimer;

    wxMutex m_runMutex; // held while the dialog runs
    wxLocale m_locale;

    wxBitmap m_okIcon, m_infoIcon, m_warningIcon, m_errorIcon;
    wxBitmap m_upImage, m_downImage, m_arrowImage, m_noArrowImage;

private:
    wxWindow* m_parentWindow;
    int m_caller;

    wxDECLARE_DYNAMIC_CLASS(CUIPinProviderWx);
    wxDECLARE_EVENT_TABLE();
};
