#include "properties/propertyeditor.h"

#include <algorithm>

#include <wx/intl.h>
#include <wx/sizer.h>

#include <plonix/parametervalues.h>
#include <plonix/plonixapp.h>
#include <plonix/rendernames.h>
#include <plonix/secrets.h>
#include <wx/filedialogs.h>
#include <wx/wxpbutton.h>
#include <wx/wxpcheckbox.h>
#include <wx/wxpchoice.h>
#include <wx/wxpdatetimectrl.h>
#include <wx/wxpnumberselector.h>
#include <wx/wxpslider.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>
#include <zelk/format.h>
#include <zelk/optionsfile.h>
#include <zelk/time.h>

#include "properties/paramdlg.h"
#include "properties/poolselector.h"
#include "properties/propertydisplay.h"
#include "properties/propertygrid.h"

namespace plonix {
namespace {

/// In an open list, the selection belongs to the user.
bool HasOpenList(const wxWindow& window)
{
    const auto* const choice = dynamic_cast<const wxpChoice*>(&window);
    return (choice && choice->IsPopupShown())
        || std::ranges::any_of(window.GetChildren(),
                               [](const wxWindow* child) { return HasOpenList(*child); });
}

}

/// Creates the controls for one kind of parameter. Each function adds controls to the panel, and
/// returns how to show a value in them.
struct PropertyEditor::Builder {
    PropertyEditor& panel;
    const Parameter& parameter;
    const String& value;
    int width;

    using Create = Show (Builder::*)();
    /// Returns null for kinds without an editor.
    static Create Find(const Parameter& parameter, bool plainOverride);

    /// Makes a control fill the panel, and keeps it as the first one.
    template <class Control>
    Control* Fill(Control* control)
    {
        panel.GetSizer()->Add(control, wxSizerFlags(1).Expand());
        if (!panel.m_First)
            panel.m_First = control;
        return control;
    }

    wxpTextCtrl* NewText(long style = 0)
    {
        return new wxpTextCtrl(&panel, wxID_ANY, "", wxDefaultPosition, wxDefaultSize,
                               style | wxTE_PROCESS_ENTER);
    }

    wxpTextCtrl* NewNumber()
    {
        wxpTextCtrl* const text = NewText();
        UseASCIIDigits(text);
        return text;
    }

    Show ShowAndReadText(wxpTextCtrl* text)
    {
        const bool quoted = parameter.HasEnquote();
        const auto unedited = std::make_shared<wxString>();
        panel.m_Read = [text, quoted, unedited] {
            String typed = FromWx(text->GetValue());
            // Paths are pasted with line breaks. Removing one from an old value is a change.
            if (text->GetValue() != *unedited)
                typed.Trim("\r\n");
            return quoted ? String(Path(typed).Enquote()) : typed;
        };
        return [text, quoted, unedited](const String& shown) {
            text->ChangeValue(ToWx(quoted ? String(Path(shown).Dequote()) : shown));
            *unedited = text->GetValue();
            text->SelectAll();
        };
    }

    Show Text()
    {
        const long style = IsSecret(parameter) ? wxTE_PASSWORD : 0;
        const String& name = parameter.GetName();
        const bool isRange = (name %= p_Range) || (name %= p_CustomRange);
        return ShowAndReadText(Fill(isRange ? NewNumber() : NewText(style)));
    }

    /// A text box with a button that opens a dialog for the value. `open` returns false if the user
    /// cancels.
    Show TextWithButton(std::function<bool(wxpTextCtrl& text)> open)
    {
        wxpTextCtrl* const text = Fill(NewText());
        auto* const button = new wxpButton(&panel, wxID_ANY, _(" ... "), wxDefaultPosition,
                                           wxDefaultSize, wxBU_EXACTFIT);
        panel.GetSizer()->Add(button, wxSizerFlags().Expand());
        button->Bind(wxEVT_BUTTON, [this_panel = &panel, text, open, button](wxCommandEvent&) {
            const bool chosen = open(*text);
            text->SetFocus();
            button->DisableFocusFromKeyboard(); // Tab now continues with the next row
            if (chosen)
                this_panel->EnterChosen();
        });
        return ShowAndReadText(text);
    }

    Show File()
    {
        return TextWithButton([this_panel = &panel](wxpTextCtrl& text) {
            return Browse(*this_panel->m_Parameter, this_panel->m_Options.section, text);
        });
    }

    static bool Browse(const Parameter& parameter, const String& section, wxpTextCtrl& text);

    Show Parameters()
    {
        return TextWithButton([this_parameter = panel.m_Parameter,
                               section = panel.m_Options.section,
                               style = panel.m_Options.plainOverride ? PropertyGrid::k_NoOverride
                                                                     : 0](wxpTextCtrl& text) {
            ParamDlg dialog(text.GetParent(), this_parameter, FromWx(text.GetValue()), section,
                            style);
            if (!dialog.ShowModal())
                return false;
            text.SetValue(ToWx(dialog.GetValue()));
            return true;
        });
    }

    Show Number()
    {
        const OptionMap names = parameter.Number_GetSpecial();
        if (!names.empty())
            return NamedNumber(names);
        if (parameter.Number_GetRange().Empty())
            return PlainNumber();
        return NumberInRange();
    }

    Show PlainNumber()
    {
        wxpTextCtrl* const text = Fill(NewNumber());
        ReadNumber([text] { return text->GetValue(); }, {});
        return [text](const String& shown) {
            text->ChangeValue(ToWx(shown));
            text->SelectAll();
        };
    }

    Show NamedNumber(const OptionMap& names)
    {
        const wxpNumberSelector::Presets presets(names.begin(), names.end());
        const wxpNumberSelector::Labels labels{
            parameter.Number_GetCustom(), parameter.Number_GetNegativeCustom(),
            parameter.Number_GetCustomDefault(), parameter.Number_GetNegativeCustomDefault()};
        auto* const selector = Fill(new wxpNumberSelector(&panel, wxID_ANY, presets, labels,
                                                          wxpNumberSelector::k_ProcessEnter));
        ReadNumber([selector] { return selector->GetValue(); }, names);
        const String fallback = names.contains("") ? String() : parameter.GetDefault();
        return [selector, fallback](const String& shown) {
            selector->SetValue(ToWx(shown.Empty() ? fallback : shown));
        };
    }

    Show NumberInRange()
    {
        wxpSlider* slider = nullptr;
        if (parameter.GetType() == Parameter::Float) {
            double lowest = 0;
            double highest = 0;
            parameter.Number_GetRange(lowest, highest);
            slider = new wxpSlider(&panel, wxID_ANY, parameter.GetDefault().Float64(),
                                   std::min(lowest, highest), std::max(lowest, highest));
        } else {
            int lowest = 0;
            int highest = 0;
            parameter.Number_GetRange(lowest, highest);
            slider = new wxpSlider(&panel, wxID_ANY, parameter.GetDefault().Int(),
                                   std::min(lowest, highest), std::max(lowest, highest));
        }
        Fill(slider);
        ReadNumber([slider] { return slider->GetValue(); }, {});
        return [slider](const String& shown) { slider->SetValue(ToWx(shown)); };
    }

    /// The user can also type the name of a number.
    void ReadNumber(std::function<wxString()> read, const OptionMap& names)
    {
        panel.m_Read = [read, names, this_parameter = panel.m_Parameter] {
            String typed = FromWx(read());
            const auto named = std::ranges::find_if(
                names, [&typed](const auto& name) { return name.second %= typed; });
            if (named != names.end())
                return named->first;
            if (typed.Empty())
                return typed;
            if (this_parameter->GetName() %= p_RAM)
                typed = ReadMegabytes(typed);
            switch (this_parameter->GetType()) {
            case Parameter::Int: return String(std::to_string(typed.Int64()));
            case Parameter::Uint: return String(std::to_string(typed.Uint64()));
            default: return SFormat("%g", typed.Replace(",", ".").Float64());
            }
        };
    }

    Show DateTime()
    {
        auto* const control = Fill(new wxpDateTimeCtrl(&panel, wxID_ANY));
        panel.m_Read = [control] {
            // An older master would take "0" for midnight.
            const Time time = control->GetValue();
            return time ? String(std::to_string(time.TotalMilliseconds())) : String();
        };
        return [control](const String& shown) { control->SetValue(Time(shown.Int64())); };
    }

    Show Fields()
    {
        const vector<String> fields = parameter.Multi_GetFields();
        const MultiLayout layout(panel, fields, width, /*padding=*/4);
        std::vector<wxpTextCtrl*> boxes;
        for (const String& field : fields) {
            auto* const label = new wxpStaticText(
                &panel, wxID_ANY, wxControl::EscapeMnemonics(ToWx(field)), wxDefaultPosition,
                wxSize(layout.labels[boxes.size()], -1), wxALIGN_RIGHT | wxST_NO_AUTORESIZE);
            boxes.push_back(NewNumber());
            boxes.back()->SetMinSize(wxSize(layout.box, -1));
            panel.GetSizer()->Add(label, wxSizerFlags().CentreVertical());
            panel.GetSizer()->AddSpacer(MultiLayout::k_Gap);
            panel.GetSizer()->Add(boxes.back(), wxSizerFlags().Expand());
            panel.GetSizer()->AddSpacer(MultiLayout::k_Gap);
        }
        if (!boxes.empty())
            panel.m_First = boxes[0];
        panel.m_Read = [boxes, shared = panel.m_Parameter] {
            vector<String> values;
            for (const wxpTextCtrl* const box : boxes)
                values.push_back(FromWx(box->GetValue()));
            return shared->Multi_Assemble(values);
        };
        return [boxes, shared = panel.m_Parameter](const String& shown) {
            const vector<String> values = shared->Multi_Disassemble(shown);
            for (size_t i = 0; i < boxes.size(); i++)
                boxes[i]->ChangeValue(ToWx(values[i]));
        };
    }

    Show Switch()
    {
        const Show show =
            CheckBox([shared = panel.m_Parameter](bool on) { return shared->Bool_GetValue(on); },
                     [shared = panel.m_Parameter](const String& shown) {
                         return shared->Bool_IsTrue(shown);
                     });
        panel.m_Switch = static_cast<wxpCheckBox*>(panel.m_First);
        return show;
    }

    /// A switch that is written in one of two ways.
    Show Alternate()
    {
        return CheckBox([shared = panel.m_Parameter](
                            bool on) { return on ? shared->GetName() : shared->GetAlternate(); },
                        [shared = panel.m_Parameter](const String& shown) {
                            return shown != shared->GetAlternate();
                        });
    }

    Show CheckBox(std::function<String(bool)> toValue, std::function<bool(const String&)> isOn)
    {
        auto* const box = Fill(new wxpCheckBox(&panel, wxID_ANY, ""));
        box->Bind(wxEVT_CHECKBOX, [this_panel = &panel](wxCommandEvent& event) {
            event.Skip();
            this_panel->m_Chosen = true;
        });
        panel.m_Read = [box, toValue] { return toValue(box->GetValue()); };
        return [box, isOn](const String& shown) { box->SetValue(isOn(shown)); };
    }

    // Lists. Choosing an entry ends the edit.

    struct Entry {
        wxString text;
        String value;
    };

    Show List(const vector<Entry>& entries, std::function<int(const String& value)> find)
    {
        wxArrayString texts;
        for (const Entry& entry : entries)
            texts.Add(entry.text);
        auto* const choice =
            Fill(new wxpChoice(&panel, wxID_ANY, wxDefaultPosition, wxDefaultSize, texts));
        EndWhenChosen(choice);
        panel.m_Read = [choice, entries] {
            const int selected = choice->GetSelection();
            return selected < 0 ? String() : entries[selected].value;
        };
        return [choice, find](const String& shown) { choice->SetSelection(find(shown)); };
    }

    void EndWhenChosen(wxpChoice* choice)
    {
        choice->Bind(wxEVT_COMBOBOX, [this_panel = &panel, choice](wxCommandEvent&) {
            if (choice->IsPopupShown())
                return; // a letter has moved the selection, and more can follow
            this_panel->m_Chosen = true;
            this_panel->CallAfter(this_panel->m_Options.commit);
        });
        panel.CallAfter([choice] { choice->Popup(); });
    }

    Show Choice()
    {
        vector<Entry> entries;
        for (const auto& [stored, display] : parameter.GetChoices())
            entries.push_back({ToWx(display), stored});
        return List(entries, [entries, shared = panel.m_Parameter](const String& shown) {
            const auto found =
                std::ranges::find(entries, ToWx(shared->GetDisplay(shown)), &Entry::text);
            return found == entries.end() ? wxNOT_FOUND : static_cast<int>(found - entries.begin());
        });
    }

    Show Override()
    {
        const auto text = [this](plonix::BoolOverride state) {
            return ToWx(parameter.BoolOverride_ToString(state));
        };
        return List({{ToWx(parameter.BoolOverride_GetOverrideText()), ""},
                     {text(plonix::BoolOverride::False), "0"},
                     {text(plonix::BoolOverride::True), "1"}},
                    [shared = panel.m_Parameter](const String& shown) {
                        return static_cast<int>(shared->BoolOverride_FromString(shown)) + 1;
                    });
    }

    Show Status()
    {
        const auto value = [this](const char* display, const char* otherwise) {
            const String chosen = parameter.GetChoice(String(display));
            return chosen.Empty() ? String(otherwise) : chosen;
        };
        return List({{_("Paused"), value("Paused", "-1")}, {_("Pending"), value("Pending", "0")}},
                    [](const String& shown) { return shown.Int() < 0 ? 0 : 1; });
    }

    Show Pool()
    {
        auto* const selector = Fill(new PoolSelector(&panel));
        EndWhenChosen(selector);
        // Nothing is selected if the pool does not exist, or is deleted meanwhile.
        const auto stored = std::make_shared<UID>();
        panel.m_Read = [selector, stored] {
            const bool selected = selector->GetSelection() != wxNOT_FOUND;
            return (selected ? selector->GetPool() : *stored).ToString();
        };
        return [selector, stored](const String& shown) {
            *stored = UID(shown, /*throwOnError=*/false);
            selector->SelectPool(*stored);
        };
    }
};

bool PropertyEditor::Builder::Browse(const Parameter& parameter, const String& section,
                                     wxpTextCtrl& text)
{
    OptionsFile& options = PlonixApp::GetOptions();
    const String key = "DefaultDir-" + parameter.GetName();
    Path current = Path(FromWx(text.GetValue())).Dequote();
    const bool directory = parameter.GetType() == Parameter::Dir;
    const bool isFolder = directory || current.DenotesFolder();
    if (current.Length() > 1)
        current.TrimRight(k_AnySlash); // GTK would offer to complete a name
    const Path start = current.Empty() ? Path(options.GetValue(section, key, String()))
        : isFolder                     ? current
                                       : current.Branch();
    Path chosen;
    if (directory) {
        chosen = AskForFolder(text.GetParent(), ToWx(parameter.GetPrompt()), start);
    } else {
        String filter = parameter.GetFilter();
        filter.Replace("{Executable Files}", "Executable Files (*.*)|*.*", /*exact=*/false);
        filter.Replace("{All Files}", "All Files (*.*)|*.*", /*exact=*/false);
        const bool isScene = parameter.GetName() %= p_Scene;
        chosen = AskForFile(text.GetParent(), isScene ? FilePurpose::Open : FilePurpose::Name,
                            {.prompt = ToWx(parameter.GetPrompt()),
                             .folder = start,
                             .name = isFolder ? String() : String(current.Leaf()),
                             .wildcard = ToWx(filter)});
    }
    if (chosen.Empty())
        return false;
    text.SetValue(ToWx(chosen));
    options.SetValue(section, key, String(directory ? chosen : chosen.Branch()));
    return true;
}

PropertyEditor::Builder::Create PropertyEditor::Builder::Find(const Parameter& parameter,
                                                              bool plainOverride)
{
    if (IsPoolParameter(parameter))
        return &Builder::Pool;
    if (IsStatusParameter(parameter))
        return &Builder::Status;
    switch (parameter.GetType()) {
    case Parameter::None:
    case Parameter::Separator:
    case Parameter::Info: return nullptr;
    case Parameter::Int:
    case Parameter::Uint:
    case Parameter::Float: return &Builder::Number;
    case Parameter::Time: return &Builder::DateTime;
    case Parameter::Multi: return &Builder::Fields;
    case Parameter::Bool: return &Builder::Switch;
    case Parameter::BoolOverride: return plainOverride ? &Builder::Switch : &Builder::Override;
    case Parameter::Choice: return &Builder::Choice;
    case Parameter::File:
    case Parameter::Dir: return &Builder::File;
    case Parameter::Alternate: return &Builder::Alternate;
    case Parameter::Parameters: return &Builder::Parameters;
    default: return &Builder::Text;
    }
}

PropertyEditor::PropertyEditor(wxWindow* parent, std::shared_ptr<const Parameter> parameter,
                               PropertyEditorOptions options)
    : wxpPanel(parent),
      m_Parameter(std::move(parameter)),
      m_Options(std::move(options))
{
    SetSizer(new wxBoxSizer(wxHORIZONTAL));
}

PropertyEditor* PropertyEditor::Create(wxWindow* parent, std::shared_ptr<const Parameter> parameter,
                                       const String& value, int width,
                                       PropertyEditorOptions options)
{
    const Builder::Create create = Builder::Find(*parameter, options.plainOverride);
    if (!create)
        return nullptr;

    auto* const editor = new PropertyEditor(parent, std::move(parameter), std::move(options));
    Builder builder{*editor, *editor->m_Parameter, value, width};
    editor->m_Show = (builder.*create)();
    editor->m_Show(value);
    editor->m_Shown = editor->m_Read();
    editor->Layout();
    return editor;
}

void PropertyEditor::Follow(const String& value)
{
    if (HasChanged() || HasOpenList(*this))
        return;
    m_Show(value);
    m_Shown = m_Read();
}

/// Nothing is left to commit or to cancel. Choosing the same file again counts too, because it can have
/// other neighbours by now.
void PropertyEditor::EnterChosen()
{
    m_Shown = m_Read();
    m_Options.enter(m_Shown);
}

void PropertyEditor::Press(int x)
{
    if (m_Switch && x < m_Switch->GetSize().y) {
        m_Switch->SetValue(!m_Switch->GetValue());
        m_Chosen = true;
    }
    auto* const number = dynamic_cast<wxpNumberSelector*>(m_First);
    if (number && x < GetSize().x / 2)
        CallAfter([number] { number->OpenList(); });
    for (wxWindow* const child : GetChildren()) {
        if (dynamic_cast<wxpTextCtrl*>(child) && x < child->GetRect().GetRight())
            return child->SetFocus();
    }
}

void PropertyEditor::SetFocus()
{
    if (m_First)
        m_First->SetFocus();
}

}
