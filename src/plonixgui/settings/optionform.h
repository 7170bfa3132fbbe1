#pragma once

#include <functional>

#include <wx/string.h>

#include <zelk/string.h>

class wxFlexGridSizer;
class wxSizer;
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

/// The numbers that a field takes. What is read from any other text is 0, which can stop the farm.
struct NumberRule {
    bool Accepts(const String& text) const;

    int lowest = 0;
    bool zero = true;
    bool fractions = false;
};

/// The values of controls. Save stores only those that the user has changed.
class WatchedControls {
public:
    using Read = std::function<String()>;
    using Store = std::function<void(const String& value)>;
    using Accepts = std::function<bool(const String& value)>;

    /// `name` is what the user knows the setting by.
    void Watch(const wxString& name, Read read, Store store, Accepts accepts = {});

    /// The names of the changed settings whose new values are not accepted. Save ignores them.
    vector<wxString> GetUnusable() const;
    void Save() const;

private:
    struct Setting {
        wxString name;
        Read read;
        Store store;
        Accepts accepts;
        String shown; ///< Before the user changed anything.
    };

    vector<Setting> m_Settings;
};

/// Tells the user which settings will keep their values. Returns false if the user would rather
/// correct them. Returns true at once if there are none.
bool ConfirmUnusable(wxWindow* parent, const vector<wxString>& names);

/// Tells the user if nothing can be sent to the master now, and returns false.
bool ConfirmConnected(wxWindow* parent);

/// The label of a row, and the tooltip of the whole row.
struct RowLabel {
    RowLabel(const wxString& text, const wxString& help = {}) : text(text), help(help) {}

    wxString text;
    wxString help;
};

/// A table of labels and controls, each for one setting.
class OptionForm : public WatchedControls {
public:
    explicit OptionForm(wxWindow* parent);

    wxFlexGridSizer* GetSizer() const { return m_Sizer; }

    wxpTextCtrl* AddText(const RowLabel& label, const String& value, Store store, long style = 0,
                         Accepts accepts = {});
    /// `unit` is shown behind the number.
    void AddNumber(const RowLabel& label, const String& value, const wxString& unit,
                   NumberRule rule, Store store);
    /// Stores 0 or 1.
    wxpCheckBox* AddCheckBox(const RowLabel& label, bool value, Store store);
    /// Stores the index of an entry.
    wxpChoice* AddChoice(const RowLabel& label, const vector<wxString>& entries, int selected,
                         Store store);
    /// For controls that the caller has created and watches.
    void Add(const RowLabel& label, wxSizer* row);

private:
    void Add(const RowLabel& label, wxWindow* control, Read read, Store store,
             Accepts accepts = {});
    void AddLabel(const RowLabel& label);

    wxWindow* const m_Parent;
    wxFlexGridSizer* const m_Sizer;
};

/// Returns a small text box for a number.
wxpTextCtrl* NewNumber(wxWindow* parent, const String& value);
/// Returns its text without spaces at the ends.
String ReadText(const wxpTextCtrl* text);

}
