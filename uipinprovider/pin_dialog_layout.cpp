/// Makes the controls that the dialog's mode needs. Their texts come later.
#include "uipinprovider/pin_dialog.h"

#include "common/log/log.h"
#include "pinui/ui_pin_manager_core.h"
#include "uipinprovider/generation.h"
#include "uipinprovider/image_resources.h"

#include <wx/button.h>
#include <wx/checkbox.h>
#include <wx/hyperlink.h>
#include <wx/panel.h>
#include <wx/sizer.h>
#include <wx/statbmp.h>
#include <wx/stattext.h>
#include <wx/textctrl.h>

#include <algorithm>
#include <cstring>
#include <memory>

namespace {

/// Ends the making of controls with the result of createControls.
class wxException
{
public:
    explicit wxException(bool code) : m_code(code) {}
    bool GetCode() const { return m_code; }

private:
    bool m_code;
};

constexpr int kBorder = 5;
constexpr int kFrame = 2;
constexpr int kFieldHeight = 20;

wxSizerFlags Natural(int border = kBorder) { return wxSizerFlags().CenterVertical().Border(wxALL, border); }
wxSizerFlags Wide(int border = kBorder) { return wxSizerFlags(1).CenterVertical().Border(wxALL, border); }
wxSizerFlags Row(int border = kBorder) { return wxSizerFlags().Expand().Border(wxALL, border); }

wxSizer* AddRow(wxSizer* rows, int border = kBorder)
{
    auto* row = new wxBoxSizer(wxHORIZONTAL);
    rows->Add(row, Row(border));
    return row;
}

wxSizer* AddSection(wxSizer* rows, int border = kBorder)
{
    auto* section = new wxBoxSizer(wxVERTICAL);
    rows->Add(section, Row(border));
    return section;
}

const char* GetLogo(const char* customer)
{
    const char* known = kProgramGeneration.customerWithLogo;
    return customer != nullptr && known != nullptr && strcmp(customer, known) == 0 ? "logo_qir.png" : "logo.png";
}

/// wxWidgets would take every text for the name of the next control, and screen readers would tell it so.
class CDialogText : public wxStaticText
{
public:
    void Name(const wxWindow* control) { GTKWidgetDoSetMnemonic(control->GetHandle()); }

private:
    bool GTKWidgetNeedsMnemonic() const override { return false; }
};

/// The window's rows from top to bottom. The first control that can't be made ends it.
class CLayout
{
public:
    CLayout(wxDialog* window, pin_dialog_controls& controls);

    void MakeRows(const char* logo, const pin_dialog_rows& rows);

private:
    template <typename Control, typename... Args>
    Control* Make(wxWindow* parent, const Args&... args);
    wxStaticBitmap* MakeImage(const char* name) { return Make<wxStaticBitmap>(m_window, GetBitmapResource(name)); }
    CDialogText* MakeText(const wxFont& font, int width = -1, long style = 0);
    /// Names that others give may be long; they don't widen the window.
    wxStaticText* MakeForeignText() { return MakeText(m_textFont, 1, wxST_ELLIPSIZE_END); }
    wxButton* MakeButton(const wxColour& background);
    wxWindow* MakeLine(wxSizer* rows, const char* name);

    void MakeEntry(EPinEntry entry, wxSizer* row);
    void MakeCacheOption();
    void MakeButtons();
    wxControl* MakeLink();
    void MakeDetails();
    wxStaticText* MakeHeading(wxSizer* section, const char* image);
    void MakeCardLine(wxSizer* section, wxStaticText*& caption, wxStaticText*& text);

    wxDialog* m_window;
    pin_dialog_controls& m_controls;
    wxSizer* m_rows;
    wxFont m_headingFont, m_textFont, m_linkFont;
};

CLayout::CLayout(wxDialog* window, pin_dialog_controls& controls)
    : m_window(window), m_controls(controls), m_rows(new wxBoxSizer(wxVERTICAL))
{
    // The desktop's own font stands in where the first is missing.
    const wxString face = "Segoe UI, " + window->GetFont().GetFaceName();
    m_textFont = wxFontInfo(9).FaceName(face);
    m_headingFont = wxFontInfo(10).FaceName(face).Bold();
    m_linkFont = wxFontInfo(9).FaceName(face).Underlined();
    window->SetBackgroundColour(*wxWHITE);
    auto* parts = new wxBoxSizer(wxVERTICAL); // the rows, and below or beside them the details
    parts->Add(m_rows, wxSizerFlags().Expand());
    window->SetSizer(parts);
}

template <typename Control, typename... Args>
Control* CLayout::Make(wxWindow* parent, const Args&... args)
{
    auto control = std::make_unique<Control>();
    if (!control->Create(parent, wxID_ANY, args...))
        throw wxException(false);
    return control.release();
}

CDialogText* CLayout::MakeText(const wxFont& font, int width, long style)
{
    auto* text = Make<CDialogText>(m_window, wxEmptyString, wxDefaultPosition, wxSize(width, -1), style);
    text->SetFont(font);
    text->SetForegroundColour(*wxBLACK);
    return text;
}

wxWindow* CLayout::MakeLine(wxSizer* rows, const char* name)
{
    auto* line = Make<wxPanel>(m_window, wxDefaultPosition, wxSize(-1, 1), long{wxBORDER_NONE}, wxString(name));
    line->SetBackgroundColour(wxColour(209, 237, 235));
    rows->Add(line, Row());
    return line;
}

wxButton* CLayout::MakeButton(const wxColour& background)
{
    auto* button = Make<wxButton>(m_window, wxEmptyString);
    button->SetBackgroundColour(background);
    button->SetForegroundColour(*wxWHITE);
    return button;
}

void CLayout::MakeRows(const char* logo, const pin_dialog_rows& rows)
{
    wxSizer* header = AddRow(m_rows);
    header->Add(MakeImage(logo), Natural());
    header->Add(190, 5, Natural());
    header->Add(m_controls.signatureMark = MakeImage("qstatus.png"), Natural());

    if (rows.hasPinPad) {
        wxSizer* row = AddRow(m_rows);
        row->Add(MakeImage("pinpad.png"), Natural());
        row->Add(m_controls.padPrompt = MakeText(m_textFont), Wide());
    }
    if (rows.hasCurrent)
        MakeEntry(PIN_ENTRY_CURRENT, m_controls.currentRow = AddRow(m_rows));
    if (rows.hasCache) {
        m_controls.cacheRow = AddRow(m_rows);
        m_controls.cacheRow->Add(m_controls.cacheLine = MakeText(m_headingFont), Wide());
    }
    if (rows.hasNew) {
        MakeEntry(PIN_ENTRY_NEW, AddRow(m_rows));
        MakeEntry(PIN_ENTRY_CONFIRMATION, AddRow(m_rows));
    }

    wxSizer* status = AddRow(m_rows);
    status->Add(m_controls.statusIcon = MakeImage("info.png"), Natural());
    status->Add(m_controls.statusText = MakeText(m_textFont), Wide());
    if (rows.hasCache)
        MakeCacheOption();
    MakeButtons();
    m_controls.detailsLine = MakeLine(m_rows, "LineDetails");
    m_controls.detailsLine->Hide();
    MakeDetails();
}

void CLayout::MakeEntry(EPinEntry entry, wxSizer* row)
{
    auto* frame = Make<wxPanel>(m_window, wxDefaultPosition, wxDefaultSize, long{wxTAB_TRAVERSAL | wxBORDER_NONE});
    frame->SetBackgroundColour(wxColour(0, 180, 160));
    auto* field =
        Make<wxTextCtrl>(frame, wxEmptyString, wxDefaultPosition, wxDefaultSize, long{wxTE_PASSWORD | wxBORDER_NONE});
    field->SetMinSize(wxSize(-1, std::max(kFieldHeight, field->GetCharHeight())));
    field->SetBackgroundColour(wxColour(209, 237, 235));
    field->SetForegroundColour(wxColour(0, 180, 160));
    auto* inside = new wxBoxSizer(wxVERTICAL);
    inside->Add(field, wxSizerFlags(1).Expand().Border(wxALL, kFrame));
    frame->SetSizer(inside);

    row->Add(frame, Wide(7 - kFrame));
    CDialogText* label = MakeText(m_textFont);
    label->Name(field);
    row->Add(label, Wide());
    m_controls.entries[entry].label = label;
    m_controls.entries[entry].field = field;
}

void CLayout::MakeCacheOption()
{
    wxSizer* row = AddRow(m_rows, 0);
    row->Add(10, 2, Natural(0));
    row->Add(m_controls.cacheOption = Make<wxCheckBox>(m_window, wxEmptyString), Natural(0));
    CDialogText* text = MakeText(m_textFont);
    text->Name(m_controls.cacheOption);
    row->Add(text, Wide());
    m_controls.cacheOptionText = text;
}

void CLayout::MakeButtons()
{
    wxSizer* row = AddRow(m_rows);
    row->Add(m_controls.ok = MakeButton(wxColour(0, 180, 160)), Wide().ReserveSpaceEvenIfHidden());
    row->Add(m_controls.cancel = MakeButton(wxColour(255, 70, 70)), Wide().ReserveSpaceEvenIfHidden());
    row->Add(m_controls.detailsButton = MakeImage("down.png"), Natural());
    m_controls.detailsButton->Hide();
    row->Add(m_controls.detailsLabel = MakeLink(), wxSizerFlags(1).Bottom().Border());
}

/// A text that works like a link, because the keyboard reaches that too.
wxControl* CLayout::MakeLink()
{
    auto* link = Make<wxGenericHyperlinkCtrl>(m_window, wxEmptyString, wxString("details"), wxDefaultPosition,
                                              wxSize(120, -1), long{wxHL_ALIGN_LEFT | wxBORDER_NONE});
    link->SetFont(m_linkFont);
    link->SetNormalColour(*wxBLACK);
    link->SetVisitedColour(*wxBLACK);
    link->SetHoverColour(*wxBLACK);
    const auto showFocus = [link](wxFocusEvent& event) {
        // Not at the start, when it has the focus only because nothing else takes it.
        const bool isReached = event.GetEventType() == wxEVT_SET_FOCUS && event.GetWindow() != nullptr;
        link->SetBackgroundColour(isReached ? wxColour(209, 237, 235) : *wxWHITE);
        event.Skip();
    };
    link->Bind(wxEVT_SET_FOCUS, showFocus);
    link->Bind(wxEVT_KILL_FOCUS, showFocus);
    return link;
}

void CLayout::MakeDetails()
{
    wxSizer* details = AddSection(m_window->GetSizer(), 0);
    m_controls.details = details;

    wxSizer* operation = AddSection(details);
    m_controls.operationHeading = MakeHeading(operation, "operation.png");
    operation->Add(m_controls.operationName = MakeText(m_textFont), Row(10));
    MakeLine(details, "Line1");

    wxSizer* application = AddSection(details);
    m_controls.applicationHeading = MakeHeading(application, "application.png");
    wxSizer* caller = AddRow(application, 0);
    caller->Add(MakeImage("launcher.png"), Row());
    auto* names = new wxBoxSizer(wxVERTICAL);
    names->Add(m_controls.callerProgram = MakeForeignText(), Row());
    names->Add(m_controls.callerTitle = MakeForeignText(), Row());
    caller->Add(names, wxSizerFlags(1));
    MakeLine(details, "Line2");

    wxSizer* card = AddSection(details);
    m_controls.cardHeading = MakeHeading(card, "card.png");
    MakeCardLine(card, m_controls.cardNumberCaption, m_controls.cardNumber);
    MakeCardLine(card, m_controls.readerCaption, m_controls.readerName);
    details->ShowItems(false);
}

wxStaticText* CLayout::MakeHeading(wxSizer* section, const char* image)
{
    wxSizer* line = AddRow(section, 0);
    line->Add(MakeImage(image), Natural());
    wxStaticText* heading = MakeText(m_headingFont);
    line->Add(heading, Wide());
    return heading;
}

void CLayout::MakeCardLine(wxSizer* section, wxStaticText*& caption, wxStaticText*& text)
{
    wxSizer* line = AddRow(section, 0);
    line->Add(caption = MakeText(m_textFont, 100), Natural());
    line->Add(text = MakeForeignText(), Wide());
}

} // namespace

void CUIPinProviderWx::initControls()
{
    LogEnter("CUIPinProviderWx::initControls()\n");
    m_controls = {};
    LogLeave("CUIPinProviderWx::initControls( )\n");
}

bool CUIPinProviderWx::createControls()
{
    LogEnter("CUIPinProviderWx::createControls()\n");
    m_statusIcons[STATUS_OK] = GetBitmapResource("ok.png");
    m_statusIcons[STATUS_INFO] = GetBitmapResource("info.png");
    m_statusIcons[STATUS_WARNING] = GetBitmapResource("warning.png");
    m_statusIcons[STATUS_ERROR] = GetBitmapResource("error.png");
    m_upImage = GetBitmapResource("up.png");
    m_downImage = GetBitmapResource("down.png");
    m_arrowImage = GetBitmapResource("arrow.png");
    m_noArrowImage = GetBitmapResource("arrow_null.png");

    CUIPinManagerCore& manager = *m_manager;
    const bool isCacheOffered = hasCacheFlag(UI_PIN_PP_FLAG_CACHE_OFFERED);
    if (isCacheOffered)
        manager.SetParam(UI_CACHE_PIN_PP_ACTIVE, uint64_t{hasCacheFlag(UI_PIN_PP_FLAG_CACHE_VALID)});
    const bool isCurrentKnown = manager.FindParam(UI_PIN_PP_VALUE_CURRENT_MIN_SIZE) != nullptr ||
                                manager.FindParam(UI_PIN_PP_VALUE_CURRENT_MAX_SIZE) != nullptr ||
                                manager.FindParam(UI_PIN_PP_VALUE_CURRENT_ATTAMPTS) != nullptr;
    bool done = true;
    try {
        CLayout layout(this, m_controls);
        layout.MakeRows(GetLogo(manager.GetParamString(UI_PIN_PP_CUSTOMER)),
                        GetRows(m_mode, isCacheOffered, isCurrentKnown));
    } catch (const wxException& exception) {
        done = exception.GetCode();
    }
    bindControls();
    LogLeave("CUIPinProviderWx::createControls( %s )\n", TrueFalse(done));
    return done;
}
