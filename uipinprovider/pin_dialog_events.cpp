/// What the open PIN dialog does on its buttons, its timers and the card module's notifications.
#include "uipinprovider/pin_dialog.h"

#include "common/attributes/attribute_store.h"
#include "common/log/log.h"
#include "pinui/ui_pin_manager_core.h"
#include "uipinprovider/masked_entry.h"

#include <algorithm>
#include <chrono>
#include <climits>
#include <unistd.h>
#include <utility>
#include <wx/button.h>
#include <wx/checkbox.h>
#include <wx/intl.h>
#include <wx/textctrl.h>
#include <wx/utils.h>

namespace {

using clock = CKeyGuard::clock;

constexpr int kPadMessageTime = 3000; // ms
constexpr int kSecond = 1000;
constexpr int kGraceTime = 6; // s

bool IsEnter(const wxKeyEvent& event)
{
    return event.GetKeyCode() == WXK_RETURN || event.GetKeyCode() == WXK_NUMPAD_ENTER;
}

/// Others lead from OK to Cancel, or don't tell that somebody is writing: Control also silences a screen reader.
bool IsTyping(const wxKeyEvent& event)
{
    constexpr int kOthers[] = {WXK_TAB, WXK_RIGHT,   WXK_ESCAPE,  WXK_SHIFT,        WXK_CONTROL,
                               WXK_ALT, WXK_CAPITAL, WXK_NUMLOCK, WXK_WINDOWS_LEFT, WXK_WINDOWS_RIGHT};
    return std::find(std::begin(kOthers), std::end(kOthers), event.GetKeyCode()) == std::end(kOthers);
}

/// Ends the program when the dialog is still open some seconds after these milliseconds: a display far away may have
/// fallen asleep, and then no timer of the thread that shows the dialog runs.
void EndInTime(int timeout) { alarm(timeout / kSecond + kGraceTime); }

} // namespace

void CUIPinProviderWx::bindEvents()
{
    Bind(wxEVT_INIT_DIALOG, &CUIPinProviderWx::OnInitDialog, this);
    Bind(wxEVT_CLOSE_WINDOW, &CUIPinProviderWx::OnCloseWindow, this);
    Bind(wxEVT_ACTIVATE, &CUIPinProviderWx::OnActivate, this);
    Bind(wxEVT_CHAR_HOOK, &CUIPinProviderWx::OnKeyDown, this); // key-down events stay with the focused field
    Bind(wxEVT_TIMER, &CUIPinProviderWx::OnPinEntryTimeout, this);
    Bind(wxEVT_THREAD, &CUIPinProviderWx::OnChannelNotifyEvent, this);
}

void CUIPinProviderWx::OnInitDialog(wxInitDialogEvent& event)
{
    LogEnter("CUIPinProviderWx::OnInitDialog()\n");
    event.Skip();
    LogLeave("CUIPinProviderWx::OnInitDialog( )\n");
}

void CUIPinProviderWx::endRun(int result)
{
    if (!IsModal())
        return;
    EndInTime(0);
    EndModal(result);
}

// --- The buttons and the close box. The toolkit's own handlers would end the dialog with results of theirs.

void CUIPinProviderWx::OnOkClick(wxCommandEvent&)
{
    LogEnter("CUIPinProviderWx::OnOkClick()\n");
    stopEntryTimer();
    const bool accepted = confirmValues();
    if (accepted) {
        endRun(UI_PIN_PP_RESULT_OK);
    } else {
        clearFields();
        wipeValues();
        if (isCachedPinUsed())
            dropCachedPin(); // so that another can be typed
        enableOk(false, wxColour(209, 237, 235));
        focusEntry();
        restartEntryTimer();
        // What was pressed while the card took its time comes from here on.
        m_keyGuard.Appear(clock::now(), getTriesLeft() == 1);
    }
    LogLeave("CUIPinProviderWx::OnOkClick( %s )\n", TrueFalseCapitals(accepted));
}

bool CUIPinProviderWx::confirmValues()
{
    const bool hasCurrent = m_controls.entries[PIN_ENTRY_CURRENT].field != nullptr;
    const bool hasNew = m_controls.entries[PIN_ENTRY_NEW].field != nullptr;
    CUIPinManagerCore& manager = *m_manager;
    uint64_t currentRoom = 0;
    uint64_t newRoom = 0;
    if (hasNew)
        storeNewValue();
    bool accepted = !hasNew || trimParamValue(UI_PIN_PP_VALUE_NEW, &newRoom);
    if (accepted && hasCurrent) {
        const bool isCached = (getOperationWord() & UI_PIN_PP_FLAG_CACHE_VALID) != 0;
        accepted = trimParamValue(UI_PIN_PP_VALUE_CURRENT, &currentRoom) || isCached;
        accepted = accepted && manager.OnOK();
    }
    if (!accepted) {
        if (currentRoom > 0)
            manager.SetParam(UI_PIN_PP_VALUE_CURRENT, nullptr, currentRoom);
        if (newRoom > 0)
            manager.SetParam(UI_PIN_PP_VALUE_NEW, nullptr, newRoom);
    }
    return accepted;
}

bool CUIPinProviderWx::trimParamValue(uint64_t id, uint64_t* room)
{
    CUIPinManagerCore& manager = *m_manager;
    CAttributeStore copy; // storing the value frees its old bytes
    *room = 0;
    if (!manager.CopyParam(id, copy))
        return false;
    const uint8_t* value = copy.GetBinary(id, room);
    const size_t length = GetValueLength(value, *room);
    return manager.SetParam(id, value, length) && length > 0;
}

void CUIPinProviderWx::OnCancelClick(wxCommandEvent&)
{
    LogEnter("CUIPinProviderWx::OnCancelClick()\n");
    const bool accepted = m_manager.load()->OnCancel();
    if (accepted) {
        m_entryTimer.Stop();
        endRun(getTriesLeft() == 0 ? UI_PIN_PP_RESULT_LOCKED : UI_PIN_PP_RESULT_CANCEL);
    }
    LogLeave("CUIPinProviderWx::OnCancelClick( %s )\n", TrueFalseCapitals(accepted));
}

void CUIPinProviderWx::OnCloseWindow(wxCloseEvent&)
{
    LogEnter("CUIPinProviderWx::OnCloseWindow()\n");
    // Some window managers show a close box although a PIN pad's dialog asks for none. The reader would go on waiting.
    if (m_mode.isPinPad) {
        LogLeave("CUIPinProviderWx::OnCloseWindow( %s )\n", TrueFalseCapitals(false));
        return;
    }
    // The window closes whatever the card module says, and never with the toolkit's own result.
    const bool accepted = m_manager.load()->OnCancel();
    for (wxTimer* timer : {&m_entryTimer, &m_cacheTimer, &m_countdownTimer})
        timer->Stop();
    endRun(UI_PIN_PP_RESULT_CANCEL);
    LogLeave("CUIPinProviderWx::OnCloseWindow( %s )\n", TrueFalseCapitals(accepted));
}

// --- Keys and timers

void CUIPinProviderWx::OnActivate(wxActivateEvent& event)
{
    event.Skip();
    // Only at first: whoever comes back knows the dialog, and may have a program type the PIN at once.
    if (event.GetActive() && !std::exchange(m_wasActive, true))
        m_keyGuard.Appear(clock::now(), getTriesLeft() == 1,
                          wxGetKeyState(WXK_RETURN) || wxGetKeyState(WXK_NUMPAD_ENTER));
}

void CUIPinProviderWx::OnKeyDown(wxKeyEvent& event)
{
    restartEntryTimer();
    const wxWindow* focus = FindFocus();
    const bool isOnButton = dynamic_cast<const wxButton*>(focus) != nullptr;
    const bool isOnLink = focus != nullptr && focus == m_controls.detailsLabel;
    const bool canConfirm = isOnButton || (!isOnLink && m_controls.ok != nullptr && m_controls.ok->IsEnabled());
    if ((IsEnter(event) && canConfirm) || (event.GetKeyCode() == WXK_SPACE && isOnButton)) {
        CKeyGuard::EVerdict verdict = m_keyGuard.Press(clock::now(), !IsEnter(event));
        if (verdict == CKeyGuard::EVerdict::Clear && isTypedAgain())
            verdict = CKeyGuard::EVerdict::Take;
        if (verdict == CKeyGuard::EVerdict::Clear && !m_mode.isPinPad) {
            clearFields();
            wipeValues();
            validateEntry(false);
            showStatus(GetFirstStatus(m_mode, getTriesLeft()));
            focusEntry();
        }
        if (verdict != CKeyGuard::EVerdict::Take)
            return;
    } else if (isOnButton && IsTyping(event)) {
        m_keyGuard.Stray(clock::now());
    }
    if (!IsEnter(event) || isOnButton) {
        event.Skip();
    } else if (isOnLink) {
        wxCommandEvent click;
        OnDetailsToggle(click);
    } else {
        // The toolkit would press the default button, which may be Cancel, and a quarter of a second later: keys in
        // that time would change the PIN.
        goOn();
    }
}

void CUIPinProviderWx::restartEntryTimer()
{
    stopEntryTimer();
    if (m_mode.isPinPad || m_timeout == 0)
        return;
    const int timeout = static_cast<int>(std::min<uint64_t>(m_timeout, INT_MAX));
    m_entryTimer.StartOnce(timeout);
    EndInTime(timeout);
}

void CUIPinProviderWx::stopEntryTimer()
{
    m_entryTimer.Stop();
    alarm(0);
}

void CUIPinProviderWx::OnPinEntryTimeout(wxTimerEvent& event)
{
    LogEnter("CUIPinProviderWx::OnPinEntryTimeout()\n");
    switch (event.GetId()) {
    case TIMER_ENTRY:
        endRun(UI_PIN_PP_RESULT_TIMEOUT);
        break;
    case TIMER_PIN_PAD:
        updateStatus(false);
        break;
    case TIMER_CACHE:
        dropCachedPin();
        break;
    case TIMER_COUNTDOWN:
        showCacheTime(--m_cacheSeconds);
        m_countdownTimer.StartOnce(kSecond);
        break;
    }
    LogLeave("CUIPinProviderWx::OnPinEntryTimeout( )\n");
}

// --- The card module's notifications

void CUIPinProviderWx::OnChannelNotifyEvent(wxThreadEvent& event)
{
    LogEnter("CUIPinProviderWx::OnChannelNotifyEvent(%p)\n", &event);
    const auto notification = event.GetPayload<wxChannelData>();
    const uint64_t id = notification.GetId();
    const uint64_t value = notification.GetValue();
    switch (id) {
    case UI_PIN_PP_VALUE_CURRENT_ATTAMPTS:
        updateStatus(true);
        markActiveField(1);
        if (m_mode.isPinPad) {
            clearFields(); // OnOkClick has emptied the others, and somebody may be typing again.
            m_padTimer.StartOnce(kPadMessageTime);
        }
        break;
    case UI_PIN_PP_EVENT_PINPAD_START:
        restartEntryTimer();
        break;
    case UI_PIN_PP_EVENT_PINPAD_FINISH:
        OnPinPadFinish();
        break;
    case UI_PIN_PP_EVENT_KEY_DIGIT:
    case UI_PIN_PP_EVENT_KEY_BACKSPACE:
    case UI_PIN_PP_EVENT_KEY_CLEAR:
        OnPinPadKey(id, value);
        break;
    case UI_PIN_PP_EVENT_KEY_ENTER:
        markActiveField(value + 2);
        break;
    case UI_PIN_PP_EVENT_NEW_VALUES_DIFFER:
        OnPinPadComplaint(wxGetTranslation(GetDifferenceComplaint(m_mode)));
        break;
    case UI_PIN_PP_EVENT_BAD_LENGTH:
        OnPinPadComplaint(_("Bad length of some entered value!"));
        break;
    case UI_PIN_PP_EVENT_FORCE_STOP:
        OnForceStop();
        break;
    }
    LogLeave("CUIPinProviderWx::OnChannelNotifyEvent( )\n");
}

void CUIPinProviderWx::OnPinPadKey(uint64_t key, uint64_t entry)
{
    restartEntryTimer();
    if (key != UI_PIN_PP_EVENT_KEY_CLEAR && !m_pendingStatus.empty()) {
        updateStatus(false);
        m_pendingStatus.clear();
    }
    if (m_controls.entries[PIN_ENTRY_CURRENT].field == nullptr)
        ++entry;
    wxTextCtrl* field = entry < PIN_ENTRY_COUNT ? m_controls.entries[entry].field : nullptr;
    if (field == nullptr)
        return;
    size_t length = field->GetValue().length();
    if (key == UI_PIN_PP_EVENT_KEY_DIGIT)
        ++length;
    else
        length = key == UI_PIN_PP_EVENT_KEY_CLEAR || length == 0 ? 0 : length - 1;
    field->ChangeValue(wxString(kMaskCharacter, length));
}

void CUIPinProviderWx::OnPinPadComplaint(const wxString& text)
{
    m_pendingStatus = text;
    showStatus(STATUS_ERROR, text);
    clearFields();
    const CUIPinManagerCore& manager = *m_manager;
    if (m_mode.isPinPad && (manager.GetParamLong(UI_PIN_PP_DEVICE_HAS_DISPLAY) != 0 ||
                            manager.GetParamLong(UI_PIN_PP_DEVICE_KEY_PRESSED_NOTIFY) == 0))
        m_padTimer.StartOnce(kPadMessageTime);
    markActiveField(1);
}

void CUIPinProviderWx::OnPinPadFinish()
{
    LogEnter("CUIPinProviderWx::OnPinPadFinish()\n");
    takeRunGuard();
    endRun(UI_PIN_PP_RESULT_OK);
    LogLeave("CUIPinProviderWx::OnPinPadFinish( )\n");
}

void CUIPinProviderWx::OnForceStop()
{
    LogEnter("CUIPinProviderWx::OnForceStop()\n");
    takeRunGuard();
    endRun(UI_PIN_PP_RESULT_CANCEL);
    LogLeave("CUIPinProviderWx::OnForceStop( )\n");
}
