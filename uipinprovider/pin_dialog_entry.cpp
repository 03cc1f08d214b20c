/// The values that the user types: kept behind the fields, and checked at every key.
#include "uipinprovider/pin_dialog.h"

#include "pinui/ui_pin_manager_core.h"
#include "uipinprovider/masked_entry.h"

#include <wx/button.h>
#include <wx/checkbox.h>
#include <wx/display.h>
#include <wx/hyperlink.h>
#include <wx/sizer.h>
#include <wx/stattext.h>
#include <wx/textctrl.h>

#include <algorithm>
#include <utility>

void CUIPinProviderWx::bindControls()
{
    for (const EPinEntry entry : {PIN_ENTRY_CURRENT, PIN_ENTRY_NEW, PIN_ENTRY_CONFIRMATION})
        if (wxTextCtrl* field = m_controls.entries[entry].field)
            field->Bind(wxEVT_TEXT, [this, entry](wxCommandEvent&) { OnFieldText(entry); });
    if (m_controls.cacheOptionText != nullptr) {
        m_controls.cacheOption->Bind(wxEVT_CHECKBOX, &CUIPinProviderWx::OnCacheOption, this);
        m_controls.cacheOptionText->Bind(wxEVT_LEFT_UP, [this](wxMouseEvent&) {
            m_controls.cacheOption->SetValue(!m_controls.cacheOption->GetValue());
            wxCommandEvent ticked;
            OnCacheOption(ticked);
        });
    }
    if (m_controls.ok != nullptr)
        m_controls.ok->Bind(wxEVT_BUTTON, &CUIPinProviderWx::OnOkClick, this);
    if (m_controls.cancel != nullptr) {
        m_controls.cancel->Bind(wxEVT_BUTTON, &CUIPinProviderWx::OnCancelClick, this);
        SetEscapeId(m_controls.cancel->GetId());
    }
    if (m_controls.detailsLabel != nullptr)
        m_controls.detailsLabel->Bind(wxEVT_HYPERLINK, &CUIPinProviderWx::OnDetailsToggle, this);
}

CUIPinProviderWx::value_room CUIPinProviderWx::getValue(EPinEntry entry)
{
    if (entry != PIN_ENTRY_CURRENT) {
        CSecureBytes& value = m_newValues[entry - PIN_ENTRY_NEW];
        return {value.data(), value.size()};
    }
    uint64_t size;
    const uint8_t* value = m_manager.load()->GetParamBinary(UI_PIN_PP_VALUE_CURRENT, &size);
    // Changed in place: no copy is left behind, and none has to be stored at every key.
    return {const_cast<uint8_t*>(value), size};
}

void CUIPinProviderWx::storeNewValue()
{
    uint64_t room;
    CUIPinManagerCore& manager = *m_manager;
    manager.GetParamBinary(UI_PIN_PP_VALUE_NEW, &room);
    const CSecureBytes& value = m_newValues[0];
    if (GetValueLength(value.data(), value.size()) <= room)
        manager.SetParam(UI_PIN_PP_VALUE_NEW, value.data(), std::min(room, value.size()));
}

void CUIPinProviderWx::OnFieldText(EPinEntry entry)
{
    wxTextCtrl* field = m_controls.entries[entry].field;
    const value_room value = getValue(entry);
    const long cursor = field->GetInsertionPoint();
    const long behindCursor = field->GetLastPosition() - cursor;
    {
        const wxString text = field->GetValue();
        const std::wstring_view typed(text.wc_str(), text.length());
        const CScopedWipe wipe(const_cast<wchar_t*>(typed.data()), typed.size() * sizeof(wchar_t));
        ApplyEdit(value.data, value.size, typed, static_cast<size_t>(cursor));
    }
    field->ChangeValue(wxString(kMaskCharacter, CountCharacters(value.data, value.size)));
    field->SetInsertionPoint(field->GetLastPosition() - behindCursor); // what was pasted can be shorter now
    validateEntry(entry != PIN_ENTRY_CURRENT);

    const entered_values entered = getEnteredValues();
    if (std::all_of(std::begin(entered.values), std::end(entered.values),
                    [](const auto& text) { return text.value_or("").empty(); }))
        m_keyGuard.ForgetText();
    else
        m_keyGuard.Type(CKeyGuard::clock::now());
}

entered_values CUIPinProviderWx::getEnteredValues()
{
    const CUIPinManagerCore& manager = *m_manager;
    const auto getLimits = [&](uint64_t minId, uint64_t maxId) {
        bool hasMax;
        const uint64_t max = manager.GetParamLong(maxId, &hasMax);
        return value_limits{manager.GetParamLong(minId), hasMax ? max : UINT64_MAX};
    };
    entered_values entered;
    entered.currentLimits = getLimits(UI_PIN_PP_VALUE_CURRENT_MIN_SIZE, UI_PIN_PP_VALUE_CURRENT_MAX_SIZE);
    entered.newLimits = getLimits(UI_PIN_PP_VALUE_NEW_MIN_SIZE, UI_PIN_PP_VALUE_NEW_MAX_SIZE);
    uint64_t newRoom;
    manager.GetParamBinary(UI_PIN_PP_VALUE_NEW, &newRoom);
    entered.newLimits.max = std::min(entered.newLimits.max, newRoom);
    for (const EPinEntry entry : {PIN_ENTRY_CURRENT, PIN_ENTRY_NEW, PIN_ENTRY_CONFIRMATION}) {
        const value_room value = getValue(entry);
        if (m_controls.entries[entry].field != nullptr)
            entered.values[entry] =
                std::string_view(reinterpret_cast<const char*>(value.data), GetValueLength(value.data, value.size));
    }
    return entered;
}

void CUIPinProviderWx::validateEntry(bool isNewEdited)
{
    const bool isCacheUsed = isCachedPinUsed();
    const entry_verdict verdict = CheckEntry(m_mode, getEnteredValues(), isNewEdited);
    const bool isUsable = verdict.isUsable || isCacheUsed;
    enableOk(isUsable, isUsable ? wxColour(0, 180, 160) : wxColour(195, 195, 195));
    const bool isLocked = getTriesLeft() == 0;
    if (isCacheUsed || isLocked)
        updateStatus(isLocked);
    else if (verdict.isOnlyDigits)
        showStatus(verdict.status);
    else
        showStatus(STATUS_WARNING,
                   _("Not only digits!") +
                       (verdict.status.icon == STATUS_OK ? "" : " " + wxGetTranslation(verdict.status.text)));
}

void CUIPinProviderWx::enableOk(bool enable, const wxColour& background)
{
    if (m_controls.ok == nullptr || m_controls.cancel == nullptr)
        return;
    m_controls.ok->Enable(enable);
    m_controls.ok->SetBackgroundColour(background);
    (enable ? m_controls.ok : m_controls.cancel)->SetDefault();
}

void CUIPinProviderWx::goOn()
{
    if (m_controls.ok == nullptr || EmulateButtonClickIfPresent(m_controls.ok->GetId()))
        return;
    const std::optional<EPinEntry> due = FindDueEntry(getEnteredValues());
    if (due && !m_controls.entries[*due].field->HasFocus()) // which would select what is in it
        m_controls.entries[*due].field->SetFocus();
}

bool CUIPinProviderWx::isTypedAgain()
{
    const value_room value = getValue(PIN_ENTRY_CURRENT);
    CSecureBytes typed(value.data, value.data + GetValueLength(value.data, value.size));
    typed.swap(m_clearedValue);
    return !typed.empty() && typed == m_clearedValue && !std::exchange(m_wasTypedAgain, true);
}

void CUIPinProviderWx::clearFields()
{
    for (const auto& entry : m_controls.entries)
        if (entry.field != nullptr)
            entry.field->ChangeValue(wxEmptyString);
}

void CUIPinProviderWx::wipeValues()
{
    for (const EPinEntry entry : {PIN_ENTRY_CURRENT, PIN_ENTRY_NEW, PIN_ENTRY_CONFIRMATION}) {
        const value_room value = getValue(entry);
        SecureWipe(value.data, value.size);
    }
    m_keyGuard.ForgetText();
}

void CUIPinProviderWx::focusEntry()
{
    wxWindow* const candidates[] = {m_controls.entries[PIN_ENTRY_CURRENT].field,
                                    m_controls.entries[PIN_ENTRY_NEW].field, m_controls.ok, m_controls.cancel};
    for (wxWindow* candidate : candidates)
        if (candidate != nullptr && candidate->IsEnabled() && candidate->IsShown())
            return candidate->SetFocus();
}

// The event ends here: the toolkit would open a browser.
void CUIPinProviderWx::OnDetailsToggle(wxCommandEvent&)
{
    showDetails(!m_areDetailsShown);
    const wxRect screen = wxDisplay(this).GetClientArea();
    auto* parts = static_cast<wxBoxSizer*>(GetSizer());
    parts->SetOrientation(wxVERTICAL);
    const wxSize below = ClientToWindowSize(parts->CalcMin());
    if (below.y > screen.height && 2 * below.x <= screen.width) { // as where everything is shown twice as large
        m_controls.details->SetMinSize(parts->CalcMin().x, -1);
        m_controls.detailsLine->Hide();
        parts->SetOrientation(wxHORIZONTAL);
    }
    parts->SetSizeHints(this);

    // A window that grows may leave a small screen.
    const wxRect window = GetRect();
    if (!screen.Contains(window))
        Move(std::max(screen.x, std::min(window.x, screen.GetRight() - window.width)),
             std::max(screen.y, std::min(window.y, screen.GetBottom() - window.height)));
}
