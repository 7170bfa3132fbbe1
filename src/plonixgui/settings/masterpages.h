#pragma once

#include <optional>

#include <plonix/masteroptions.h>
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

    vector<wxString> GetUnusable() const { return m_Form.GetUnusable(); }
    /// Adds the changed options.
    void GetChanges(OptionMap& changes);

private:
    struct Row;
    static const Row k_Rows[];

    // Each adds one kind of row.
    void AddCheckBox(const Row& row);
    void AddChoice(const Row& row);
    void AddNumber(const Row& row);
    void AddFinishedJobs(const Row& row);
    void AddArchive(const Row& row);
    void AddFewerCores(const Row& row);
    void AddStagger(const Row& row);
    void AddMirrors(const Row& row);

    String Current(const String& key) const;
    OptionForm::Store Store(const String& key);
    OptionForm::Store StoreBool(const String& key);
    /// Returns nothing if one of the entered values is not usable.
    using ReadOptions = std::function<std::optional<OptionMap>()>;
    /// For options that mean something only together: a change of one stores all. Another administrator
    /// may have changed the others meanwhile.
    void WatchTogether(const Row& row, ReadOptions read);

    const OptionMap m_Current;
    OptionForm m_Form;
    OptionMap m_Changes;
};

/// The limits and the master's options of each product.
class ProductSettingsPage : public wxpPanel {
public:
    explicit ProductSettingsPage(wxWindow* parent);

    vector<wxString> GetUnusable() const { return m_Controls.GetUnusable(); }
    void Send();

private:
    struct Edits {
        std::optional<int> limit; ///< Negative for engines.
        ProductOptionChanges options;
    };

    void ShowProduct();
    void WatchControls();
    void UpdateControls();
    /// Records what the user has changed of the shown product.
    void Keep();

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
    WatchedControls m_Controls; // above the grid
    OptionMap m_GridBefore; // the values before the user changed anything
    map<UID, Edits> m_Edits;
};

/// What the graphical client does not offer to users.
class RestrictionsPage : public wxpPanel {
public:
    explicit RestrictionsPage(wxWindow* parent);

    void Send() const;

private:
    void Add();
    void Remove();

    set<String> m_Before; // the restrictions when the page opened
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
    static Limits GetCurrent();

    const Limits m_Before;
    Limits m_Limits;
    wxpTextCtrl* m_Creator;
    wxpTextCtrl* m_Limit;
    wxpChoice* m_Unit;
    wxpListCtrl* m_List;
};

/// How fast and how much work starts in each pool.
class PoolSettingsPage : public wxpScrolledWindow {
public:
    explicit PoolSettingsPage(wxWindow* parent);

    vector<wxString> GetUnusable() const { return m_Controls.GetUnusable(); }
    void Send();

private:
    void AddPool(wxSizer& grid, const UID& pool, const String& name);

    WatchedControls m_Controls;
    map<UID, OptionMap> m_Changes;
};

}
