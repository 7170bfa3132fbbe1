#pragma once

#include <wx/wxpchoice.h>
#include <wx/wxpstring.h>

namespace plonix {

/// A string in a text box. If the user does not change it, its bytes stay the same, also where they
/// are not valid UTF-8.
class TextField {
public:
    explicit TextField(wxTextEntryBase* control) : m_Control(control) {}

    void Set(const String& text)
    {
        m_Control->ChangeValue(ToWx(text));
        m_Text = text;
        m_Shown = m_Control->GetValue();
    }
    String Get() const
    {
        const wxString text = m_Control->GetValue();
        return text == m_Shown ? m_Text : FromWx(text);
    }

private:
    wxTextEntryBase* m_Control;
    String m_Text;
    wxString m_Shown;
};

/// A number that selects an entry of a choice. A number without an entry is kept until the user
/// selects one.
class NumberField {
public:
    explicit NumberField(wxpChoice* control) : m_Control(control) {}

    void Set(int number)
    {
        const bool exists = number >= 0 && number < static_cast<int>(m_Control->GetCount());
        m_Control->SetSelection(exists ? number : wxNOT_FOUND);
        m_Number = number;
    }
    int Get() const
    {
        const int selection = m_Control->GetSelection();
        return selection == wxNOT_FOUND ? m_Number : selection;
    }

private:
    wxpChoice* m_Control;
    int m_Number = 0;
};

/// Returns the translated texts, for a choice.
inline wxArrayString Translated(std::initializer_list<const char*> texts)
{
    wxArrayString translated;
    for (const char* text : texts)
        translated.push_back(wxGetTranslation(text));
    return translated;
}

}
