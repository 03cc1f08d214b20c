/// The signature PIN that the card module may remember: whether to use it, and for how long that is possible.
#include "uipinprovider/pin_dialog.h"

#include "pinui/ui_pin_manager_core.h"

#include <wx/button.h>
#include <wx/checkbox.h>
#include <wx/sizer.h>
#include <wx/stattext.h>
#include <wx/textctrl.h>

#include <algorithm>
#include <climits>

namespace {

/// What is left of the cache, in uses or seconds; 0 without a limit, which comes as -1 in 32 bits.
int GetRest(const CUIPinManagerCore& manager, uint64_t id)
{
    return std::max(static_cast<int32_t>(manager.GetParamLong(id)), 0);
}

} // namespace

bool CUIPinProviderWx::hasCacheFlag(uint64_t flag) const
{
    const uint64_t needed = flag | UI_PIN_PP_FLAG_CACHE_OFFERED;
    return !m_mode.isPinPad && (getOperationWord() & needed) == needed;
}

void CUIPinProviderWx::updateCache()
{
    if (m_controls.cacheOptionText == nullptr)
        return;
    const bool isValid = hasCacheFlag(UI_PIN_PP_FLAG_CACHE_VALID);
    m_controls.cacheOption->SetValue(isValid);
    m_controls.cacheOptionText->SetLabel(_("Remember the QPIN in the internal cache"));
    showCacheRow(isValid);
    if (!isValid)
        return;

    m_controls.cacheLine->SetLabel(_("Use QPIN from internal cache"));
    if (const int uses = GetRest(*m_manager, UI_CACHE_PIN_PP_REST_ATTEMPTS)) {
        wxString text = _("Use QPIN from internal cache (still %dx)");
        text.Replace("%d", wxString::Format("%d", uses));
        m_controls.cacheLine->SetLabel(text);
    } else if (const int seconds = GetRest(*m_manager, UI_CACHE_PIN_PP_REST_TIME)) {
        m_cacheSeconds = seconds;
        showCacheTime(seconds);
        m_cacheTimer.StartOnce(std::min(seconds, INT_MAX / 1000) * 1000);
        m_countdownTimer.StartOnce(1000);
    }
    wxWindow& line = *m_controls.cacheLine;
    line.SetMinSize(wxSize(line.GetTextExtent(line.GetLabel()).x + line.GetCharWidth(), -1)); // Some themes pad texts.
    enableOk(true, wxColour(165, 200, 212));
}

void CUIPinProviderWx::showCacheRow(bool isCacheUsed)
{
    m_controls.entries[PIN_ENTRY_CURRENT].field->Enable(!isCacheUsed);
    m_controls.currentRow->ShowItems(!isCacheUsed);
    m_controls.cacheRow->ShowItems(isCacheUsed);
}

void CUIPinProviderWx::OnCacheOption(wxCommandEvent& event)
{
    event.Skip();
    if (m_controls.cacheOption == nullptr)
        return;
    const bool isTicked = m_controls.cacheOption->GetValue();
    const bool isChoice = hasCacheFlag(UI_PIN_PP_FLAG_CACHE_VALID);
    m_manager.load()->SetParam(UI_CACHE_PIN_PP_ACTIVE, uint64_t{isTicked});
    if (isChoice) {
        clearFields();
        wipeValues();
        showCacheRow(isTicked);
        GetSizer()->SetSizeHints(this);
    }
    validateEntry(false);
    if (isChoice)
        focusEntry();
}

bool CUIPinProviderWx::isCachedPinUsed() const
{
    return hasCacheFlag(UI_PIN_PP_FLAG_CACHE_VALID) && m_controls.cacheOption != nullptr &&
           m_controls.cacheOption->GetValue();
}

void CUIPinProviderWx::dropCachedPin()
{
    for (wxTimer* timer : {&m_cacheTimer, &m_countdownTimer})
        timer->Stop();
    if (isCachedPinUsed()) { // otherwise somebody may be typing one already
        m_controls.cacheOption->SetValue(false);
        wxCommandEvent unticked;
        OnCacheOption(unticked);
    }
    CUIPinManagerCore& manager = *m_manager;
    manager.SetParam(UI_PIN_PP_OPERATION, manager.GetParamLong(UI_PIN_PP_OPERATION) & ~UI_PIN_PP_FLAG_CACHE_VALID);
}

void CUIPinProviderWx::showCacheTime(int seconds)
{
    if (m_controls.cacheLine == nullptr)
        return;
    const std::string text = wxGetTranslation(GetCacheTimeText(seconds)).utf8_string();
    m_controls.cacheLine->SetLabel(wxString::FromUTF8(FillCacheTime(text, seconds)));
}
