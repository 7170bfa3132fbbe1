#pragma once

#include <functional>

#include <zelk/string.h>

class wxFlexGridSizer;
class wxSizer;
class wxString;
class wxWindow;

namespace plonix {
using namespace zelk;

class wxpButton;
class wxpCheckBox;
class wxpChoice;
class wxpTextCtrl;

/// Returns a choice that is wide enough for its entries.
wxpChoice* NewChoice(wxWindow* parent, const vector<wxString>& entries);

/// Returns a button that calls `run`. It is enabled while `enabled` returns true.
wxpButton* NewButton(wxWindow* parent, const wxString& label, const wxString& help,
                     std::function<void()> run, std::function<bool()> enabled = {});

/// A table of labels and controls, each for one setting. Save stores only what the user has changed.
class OptionForm {
public:
    /// Receives the new value: a string, the index of an entry, or 0 or 1.
    using Store = std::function<void(const String& value)>;

    explicit OptionForm(wxWindow* parent);

    wxFlexGridSizer* GetSizer() const { return m_Sizer; }

    wxpTextCtrl* AddText(const wxString& label, const String& value, Store store, long style = 0);
    wxpCheckBox* AddCheckBox(const wxString& label, bool value, Store store);
    wxpChoice* AddChoice(const wxString& label, const vector<wxString>& entries, int selected,
                         Store store);
    /// For controls that the caller has created.
    void Add(const wxString& label, wxSizer* row);
    void Add(const wxString& label, wxWindow* control, std::function<String()> read, Store store);
    void Watch(std::function<String()> read, Store store);

    void Save() const;

private:
    struct Setting {
        std::function<String()> read;
        Store store;
        String shown; ///< Before the user changed anything.
    };

    void AddLabel(const wxString& label);

    wxWindow* const m_Parent;
    wxFlexGridSizer* const m_Sizer;
    vector<Setting> m_Settings;
};

}
