/// The window that asks for PINs. It is at the same time the provider that the program's PIN manager drives.
#pragma once

#include "common/bytes/secure_bytes.h"
#include "pinui/ui_pin_provider.h"
#include "uipinprovider/entry_validation.h"
#include "uipinprovider/key_guard.h"

#include <wx/bitmap.h>
#include <wx/dialog.h>
#include <wx/timer.h>

class wxButton;
class wxCheckBox;
class wxControl;
class wxSizer;
class wxStaticBitmap;
class wxStaticText;
class wxTextCtrl;

/// A notification of the card module on its way to the window: the payload of a thread event.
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
    wxControl* detailsLabel = nullptr;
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
    /// Cuts the value behind its last character; `room` gets the size that it had. False without a value.
    bool trimParamValue(uint64_t id, uint64_t* room);
    /// 0 or an error number.
    uint64_t runWindow(int* result);
    void createWindow();
    /// False when the guard is taken already. Exec holds it while the dialog runs. An order to stop that comes while
    /// none runs takes it too, so that the next Exec fails instead of showing a dialog that nobody would close.
    bool takeRunGuard();

    // --- Events and timers (pin_dialog_events.cpp)

    enum ETimer
    {
        TIMER_ENTRY = 1, // the user takes too long
        TIMER_PIN_PAD,   // a message of the PIN pad has been read
        TIMER_CACHE,     // the cached PIN ends
        TIMER_COUNTDOWN, // a second of it has passed
    };

    void bindEvents();
    void OnInitDialog(wxInitDialogEvent& event);
    void OnCloseWindow(wxCloseEvent& event);
    void OnActivate(wxActivateEvent& event);
    void OnKeyDown(wxKeyEvent& event);
    void OnPinEntryTimeout(wxTimerEvent& event);
    void OnChannelNotifyEvent(wxThreadEvent& event);
    void OnOkClick(wxCommandEvent& event);
    void OnCancelClick(wxCommandEvent& event);

    // What a notification of the PIN pad or of the token leads to.
    void OnPinPadKey(uint64_t key, uint64_t entry);
    void OnPinPadComplaint(const wxString& text);
    void OnPinPadFinish();
    void OnForceStop();

    /// Asks the card module about the entered values.
    bool confirmValues();
    void restartEntryTimer();
    /// While the card module is asked, which may take long.
    void stopEntryTimer();
    /// Ends Exec with an EUIPinResult; the first one counts.
    void endRun(int result);

    // --- The rows that the mode needs (pin_dialog_layout.cpp). Frames and lines are windows too: nothing is painted.

    void initControls();
    bool createControls();

    // --- Texts, images and states (pin_dialog_state.cpp)

    void updateControls();
    void updateDetails(const wxString& operationName);
    void showDetails(bool isShown);
    void updateButtons();

    /// The tries left; refused: a value has just cost one.
    void updateStatus(bool isRefused);
    void showStatus(EStatusIcon icon, const wxString& text);
    void showStatus(const status_line& status);
    tries_left getTriesLeft() const;
    /// Rows count from 1.
    void markActiveField(uint64_t row);

    // --- The values (pin_dialog_entry.cpp)

    struct value_room
    {
        uint8_t* data;
        size_t size;
    };

    void bindControls();
    void OnFieldText(EPinEntry entry);
    void OnDetailsToggle(wxCommandEvent& event);

    /// The value behind a field; zeros follow it.
    value_room getValue(EPinEntry entry);
    /// To its parameter, which has no room for one that is too long.
    void storeNewValue();
    entered_values getEnteredValues();
    /// Lets only usable values pass OK, and tells what is wrong with others.
    void validateEntry(bool isNewEdited);
    /// The default button is OK while it is enabled, otherwise Cancel.
    void enableOk(bool enable, const wxColour& background);
    /// What Enter does: OK, or while that is disabled, the field that keeps it so.
    void goOn();
    /// For a value that Enter would only empty: who types the same as the last time means the dialog. Remembers it.
    bool isTypedAgain();
    /// Empties the fields on the screen; the values stay.
    void clearFields();
    /// Overwrites all values with zeros; their room stays.
    void wipeValues();
    /// To the first field that can be used, otherwise to a button.
    void focusEntry();

    // --- A signature PIN that the card module remembers (pin_dialog_cache.cpp)

    /// Without the flags that this generation does not know.
    uint64_t getOperationWord() const;
    /// A UI_PIN_PP_FLAG_CACHE_... of the operation; never set for a PIN pad.
    bool hasCacheFlag(uint64_t flag) const;
    void updateCache();
    void OnCacheOption(wxCommandEvent& event);
    void showCacheRow(bool isCacheUsed);
    bool isCachedPinUsed() const;
    /// It is no longer valid: the user has to type one.
    void dropCachedPin();
    void showCacheTime(int seconds);

    // --- State

    pin_dialog_mode m_mode;         // Exec sets it.
    uint64_t m_timeout = 0;         // milliseconds; 0: none
    pin_dialog_controls m_controls; // owned by the window
    CSecureBytes m_newValues[2];    // as typed; a value that is too long has room, too
    CSecureBytes m_clearedValue;    // the last one that Enter has only emptied
    bool m_wasTypedAgain = false;   // Only once: a column of equal numbers would block the PIN.
    wxString m_pendingStatus;       // a message of the PIN pad that the next key takes away
    int m_cacheSeconds = 0;         // A cached PIN stays valid for so long.
    bool m_areDetailsShown = false;
    bool m_isRunGuardTaken = false; // Only the main thread touches it.
    bool m_wasActive = false;
    CKeyGuard m_keyGuard;

    wxTimer m_entryTimer;
    wxTimer m_padTimer;
    wxTimer m_cacheTimer;
    wxTimer m_countdownTimer;

    wxBitmap m_statusIcons[STATUS_ICON_COUNT];
    wxBitmap m_upImage, m_downImage, m_arrowImage, m_noArrowImage;

private:
    wxWindow* m_parentWindow;
    int m_caller;
};
