#pragma once

#include <plonix/stringhelpers.h>
#include <wx/wxppanel.h>
#include <wx/wxpscrolledwindow.h>
#include <zelk/path.h>

#include "settings/optionform.h"

namespace plonix {

class ProductChoice;
class PropertyGrid;
class wxpComboBox;
class wxpListBox;
class wxpListCtrl;

/// The pages of the master's options. Each begins with the master's current values, and sends only
/// what the user has changed.

/// How the master distributes work.
class DistributionPage : public wxpScrolledWindow {
public:
    explicit DistributionPage(wxWindow* parent);

    /// Adds the changed options.
    void GetChanges(OptionMap& changes);

private:
    String Current(const char* key) const;
    OptionForm::Store Store(const char* key);
    /// Ignores what is not a number.
    OptionForm::Store StoreNumber(const char* key);
    wxpCheckBox* AddCheckBox(const char* key, const wxString& label, const wxString& help);
    void AddNumber(const char* key, const wxString& label, const wxString& help);
    void AddChoice(const char* key, const wxString& label, const wxString& help,
                   const vector<wxString>& entries);
    void AddMirrors();
    void AddFinishedJobs();
    void AddFewerCores();
    void AddStagger(const wxString& label, const wxString& help, const wxString& off,
                    const char* count, const char* delay);

    const OptionMap m_Current;
    OptionForm m_Form;
    OptionMap m_Changes;
};

/// The limits and the master's options of each product.
class ProductSettingsPage : public wxpPanel {
public:
    explicit ProductSettingsPage(wxWindow* parent);

    void Send();

private:
    struct Settings {
        int limit = 0; ///< Negative for engines.
        OptionMap options;

        bool operator==(const Settings&) const = default;
    };

    Settings GetCurrent(const UID& product) const;
    Settings Read();
    void ShowProduct();
    void Keep();
    void UpdateControls();

    ProductChoice* m_Product;
    class wxpRadioButton* m_NoLimit;
    wxpRadioButton* m_HasLimit;
    wxpTextCtrl* m_Limit;
    wxpChoice* m_Unit;
    wxpRadioButton* m_GlobalBoost;
    wxpRadioButton* m_HasBoost;
    wxpTextCtrl* m_Boost;
    PropertyGrid* m_Grid;

    UID m_Shown;
    Settings m_Before; // what the controls held before the user changed anything
    map<UID, Settings> m_Changed;
};

/// What the graphical client does not offer to users.
class RestrictionsPage : public wxpPanel {
public:
    explicit RestrictionsPage(wxWindow* parent);

    void Send() const;

private:
    void Add();
    void Remove();

    wxpComboBox* m_Names;
    wxpListBox* m_List;
};

/// The folders that are the same on different platforms.
class TranslationsPage : public wxpPanel {
public:
    explicit TranslationsPage(wxWindow* parent);

    void Send() const;

private:
    void Edit(int row);
    void Remove();
    void Fill();

    const vector<Path::Translation> m_Before;
    vector<Path::Translation> m_Translations;
    wxpListCtrl* m_List;
};

/// How much of the farm the jobs of one user can use.
class CreatorLimitsPage : public wxpPanel {
public:
    explicit CreatorLimitsPage(wxWindow* parent);

    void GetChanges(OptionMap& changes) const;

private:
    void Add();
    void Remove();
    void Fill();

    using Limits = map<String, int>; // by pattern; negative for engines

    Limits m_Limits;
    Limits m_Before;
    wxpTextCtrl* m_Creator;
    wxpTextCtrl* m_Limit;
    wxpChoice* m_Unit;
    wxpListCtrl* m_List;
};

/// How fast and how much work starts in each pool.
class PoolSettingsPage : public wxpScrolledWindow {
public:
    explicit PoolSettingsPage(wxWindow* parent);

    void Send();

private:
    struct Row {
        UID pool;
        std::function<String()> read;
        String shown;
    };

    vector<Row> m_Rows;
};

}
