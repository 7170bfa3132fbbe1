#pragma once

#include <memory>

#include <plonix/stringhelpers.h>
#include <wx/wxpnotebook.h>

#include "jobs/parameterspages.h"

class wxSizer;

namespace plonix {

class EngineCheckList;
class Job;
class ProductChoice;
class PropertyGrid;

/// The pages of the job window: the editors of all values that a job of one product has. A star
/// marks the titles of pages whose values are not the defaults.
///
/// Pages that the master forbids are hidden, but keep their values.
class JobPages : public wxpNotebook {
public:
    explicit JobPages(wxWindow* parent);

    ProductChoice& GetProductChoice() { return *m_Choice; }

    /// What happens to a value that equals the default of the previous product.
    enum class OldDefaults { Replace, Keep };

    /// Builds the editors of a product. Parameters that it shares with the previous product keep
    /// their values, unless these belong to the previous product's program. Those return with it.
    void ShowProduct(const std::shared_ptr<const Product>& product,
                     OldDefaults defaults = OldDefaults::Replace);
    /// Returns true if the product differs from the one that is shown. A reconnection replaces every
    /// product by an equal one.
    bool IsOutdated(const std::shared_ptr<const Product>& product);

    /// Gives the focus to the list of the first page, without opening an editor.
    void FocusFirst();
    /// Lets the user type the first value at once.
    void EditFirst();
    /// True while a value of the first page has an open editor.
    bool IsEditing() const;
    /// Takes over what was typed into an open editor, and closes it.
    void Commit();
    /// Commits first.
    OptionMap GetValues();
    /// Ignores an open editor.
    OptionMap GetStoredValues() const;
    void ShowJob(const Job& job);
    /// Returns the values that ShowJob would show, without those of a page of options that is being
    /// edited.
    OptionMap GetValuesOf(const Job& job) const;
    /// Keeps what was typed into an open editor. Returns false if the product has no such parameter.
    bool SetParameter(const String& name, const String& value);
    /// Ignores an open editor.
    String GetJobName() const;
    /// Returns the display names of required parameters without a value.
    vector<String> GetMissing() const;
    void ReplaceInAll(const String& from, const String& to, bool exact);
    void UpdateTitles();

private:
    void ExchangeProgram(OptionMap& values, const OptionMap& shown, const Product& from,
                         const Product& to);
    PropertyGrid* NewGrid(const String& name);
    void AddBasicPage();
    void AddGridPage(PropertyGrid* grid, const String& restriction, const wxString& title,
                     const wxString& help);
    void AddEnginesPage();
    EngineCheckList* AddEngineList(wxWindow& page, const wxString& title, const wxString& help);
    void AddRestricted(wxWindow* page, const String& restriction, const wxString& title,
                       const wxString& help);
    void MarkPage(const wxWindow* page, const wxString& title, bool changed);

    ProductChoice* m_Choice;
    PropertyGrid* m_Basic;
    PropertyGrid* m_Advanced;
    PropertyGrid* m_Events;
    wxWindow* m_EnginesPage;
    EngineCheckList* m_Include;
    EngineCheckList* m_Exclude;
    ParametersPages m_Parameters;
    std::shared_ptr<const Product> m_Product;
    map<String, OptionMap> m_Left; // the values of products that were shown, by their program
};

}
