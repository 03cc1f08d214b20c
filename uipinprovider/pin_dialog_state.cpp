/// What the dialog's controls show: at its start, and when the card module reports something.
#include "uipinprovider/pin_dialog.h"

#include "common/bytes/path_text.h"
#include "common/log/log.h"
#include "pinui/ui_pin_manager_core.h"
#include "uipinprovider/caller_window.h"
#include "uipinprovider/gtk_calls.h"

#include <wx/button.h>
#include <wx/checkbox.h>
#include <wx/sizer.h>
#include <wx/statbmp.h>
#include <wx/stattext.h>
#include <wx/textctrl.h>

#include <algorithm>

namespace {

// Steps concern only the controls that the layout has.

void SetText(wxControl* control, const wxString& text)
{
    if (control != nullptr)
        control->SetLabelText(text);
}

/// Widens a control for a text that it has to hold: letters may be larger than the layout expects.
void MakeRoom(wxControl* control, const wxControl* text, int spareLetters = 0)
{
    if (control == nullptr || text == nullptr)
        return;
    const int width = text->GetTextExtent(text->GetLabel()).x + spareLetters * text->GetCharWidth();
    control->SetMinSize(wxSize(std::max(control->GetMinWidth(), width), -1));
}

/// A name that others have given; there may be room for its start only.
void SetForeignText(wxStaticText* control, const std::string& text, const std::string& full)
{
    if (control == nullptr || text.empty())
        return;
    const wxMBConvUTF8 utf8(wxMBConvUTF8::MAP_INVALID_UTF8_TO_OCTAL);
    control->SetLabelText(wxString(text.c_str(), utf8));
    control->SetToolTip(wxString(full.c_str(), utf8));
}

void SetForeignText(wxStaticText* control, const std::string& text) { SetForeignText(control, text, text); }

void SetImage(wxStaticBitmap* control, const wxBitmap& image)
{
    if (control != nullptr)
        control->SetBitmap(image);
}

/// The catalogue's answer to no text is a description of itself.
wxString Translate(const char* text) { return *text != 0 ? wxGetTranslation(text) : wxString(); }

wxString Translate(const char* text, int number)
{
    wxString translated = Translate(text);
    translated.Replace("%d", wxString::Format("%d", number));
    return translated;
}

std::string ToText(const char* text) { return text != nullptr ? text : ""; }

} // namespace

void CUIPinProviderWx::updateControls()
{
    LogEnter("CUIPinProviderWx::updateControls()\n");
    const tries_left tries = getTriesLeft();
    const wxString title = Translate(GetTitleText(m_mode));
    SetTitle(title);
    if (m_controls.signatureMark != nullptr)
        m_controls.signatureMark->Show(m_mode.HasSignatureMark());
    SetText(m_controls.padPrompt, Translate(GetPinPadPrompt(m_mode)));

    SetText(m_controls.entries[PIN_ENTRY_CURRENT].label, Translate(GetCurrentLabel(m_mode, tries.has_value())));
    SetText(m_controls.entries[PIN_ENTRY_NEW].label, Translate(GetNewLabel(m_mode)));
    SetText(m_controls.entries[PIN_ENTRY_CONFIRMATION].label, Translate(GetConfirmationLabel(m_mode)));
    markActiveField(1);
    showStatus(GetFirstStatus(m_mode, tries));

    updateDetails(title);
    updateButtons();
    updateCache();
    if (tries == 0 && !m_mode.isPinPad) {
        dropCachedPin(); // The card would not take it either.
        updateStatus(true);
    }
    focusEntry();
    LogLeave("CUIPinProviderWx::updateControls( )\n");
}

void CUIPinProviderWx::updateDetails(const wxString& operationName)
{
    for (const bool isShown : {true, false}) { // the window keeps its width when the text changes
        showDetails(isShown);
        MakeRoom(m_controls.detailsLabel, m_controls.detailsLabel);
    }
    SetText(m_controls.operationHeading, _("Operation"));
    SetText(m_controls.operationName, operationName);

    SetText(m_controls.applicationHeading, _("Application"));
    const std::string path = GetProcessPath(m_caller);
    char shortPath[40];
    ShortenPath(shortPath, path.c_str(), sizeof shortPath);
    SetForeignText(m_controls.callerProgram, shortPath, path);
    SetForeignText(m_controls.callerTitle, GetProcessWindowTitle(m_caller));

    SetText(m_controls.cardHeading, _("Smart card"));
    SetText(m_controls.cardNumberCaption, _("Card number") + " :");
    SetText(m_controls.readerCaption, _("Card reader") + " :");
    wxControl* const captions[] = {m_controls.cardNumberCaption, m_controls.readerCaption};
    for (wxControl* caption : captions)
        for (const wxControl* text : captions)
            MakeRoom(caption, text, 1); // Both get the same room. Some themes pad texts.
    SetForeignText(m_controls.cardNumber, ToText(m_manager.load()->GetParamString(UI_PIN_PP_TOKEN_SN)));
    SetForeignText(m_controls.readerName, ToText(m_manager.load()->GetParamString(UI_PIN_PP_SLOT)));
}

void CUIPinProviderWx::showDetails(bool isShown)
{
    m_areDetailsShown = isShown;
    SetText(m_controls.detailsLabel, (isShown ? _("hide information") : _("more information")) + " ...");
    if (m_controls.detailsLabel != nullptr)
        DescribeLink(m_controls.detailsLabel, m_controls.detailsLabel->GetLabelText());
    SetImage(m_controls.detailsButton, isShown ? m_upImage : m_downImage);
    if (m_controls.details != nullptr) {
        m_controls.detailsLine->Show(isShown);
        m_controls.details->ShowItems(isShown);
    }
}

void CUIPinProviderWx::updateButtons()
{
    const uint64_t canAbort = m_manager.load()->GetParamLong(UI_PIN_PP_DEVICE_CAN_ABORT);
    SetText(m_controls.ok, _("OK"));
    SetText(m_controls.cancel, _("Cancel"));
    if (m_controls.ok != nullptr) {
        m_controls.ok->Show(!m_mode.isPinPad);
        m_controls.ok->Disable();
        m_controls.ok->SetBackgroundColour(wxColour(195, 195, 195));
    }
    if (m_controls.cancel != nullptr && m_mode.isPinPad) {
        m_controls.cancel->Show(canAbort != 0);
        m_controls.cancel->Enable(canAbort == 1);
    }
}

// --- The status line

tries_left CUIPinProviderWx::getTriesLeft() const
{
    bool isKnown;
    const uint64_t tries = m_manager.load()->GetParamLong(UI_PIN_PP_VALUE_CURRENT_ATTAMPTS, &isKnown);
    return isKnown ? tries_left(static_cast<int32_t>(tries)) : std::nullopt;
}

void CUIPinProviderWx::updateStatus(bool isRefused)
{
    const tries_left tries = getTriesLeft();
    showStatus(GetStatus(m_mode, tries, isRefused));
    if (tries == 0 && !m_mode.isPinPad) {
        for (const auto& entry : m_controls.entries)
            if (entry.field != nullptr)
                entry.field->Disable();
        focusEntry();
    }
}

void CUIPinProviderWx::showStatus(const status_line& status)
{
    const int tries = getTriesLeft().value_or(0);
    const wxString text = Translate(status.text, tries);
    showStatus(status.icon, status.areTriesBehind ? text + wxString::Format(" : %d", tries) : text);
}

void CUIPinProviderWx::showStatus(EStatusIcon icon, const wxString& text)
{
    SetImage(m_controls.statusIcon, m_statusIcons[icon]);
    SetText(m_controls.statusText, text);
    const wxString prompt = m_controls.padPrompt != nullptr ? m_controls.padPrompt->GetLabelText() + " " : "";
    const auto& entries = m_controls.entries;
    wxWindow* const reachable[] = {entries[PIN_ENTRY_CURRENT].field,
                                   entries[PIN_ENTRY_NEW].field,
                                   entries[PIN_ENTRY_CONFIRMATION].field,
                                   m_controls.cacheOption,
                                   m_controls.ok,
                                   m_controls.cancel,
                                   m_controls.detailsLabel};
    for (wxWindow* control : reachable)
        if (control != nullptr)
            SetDescription(control, prompt + text);
    if (GetSizer()->CalcMin().x > GetClientSize().x)
        GetSizer()->SetSizeHints(this); // a long message with large letters
}

void CUIPinProviderWx::markActiveField(uint64_t row)
{
    const auto& entries = m_controls.entries;
    for (const auto& entry : entries)
        SetImage(entry.arrow, m_noArrowImage);
    const uint64_t index = entries[PIN_ENTRY_CURRENT].arrow != nullptr ? row - 1 : row;
    if (index < PIN_ENTRY_COUNT)
        SetImage(entries[index].arrow, m_arrowImage);
}
