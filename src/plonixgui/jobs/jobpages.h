#pragma once

#include <memory>

#include <plonix/stringhelpers.h>
#include <wx/wxpnotebook.h>

#include "jobs/parameterspages.h"

class wxSizer;

namespace plonix {

class EngineCheckList;
class Product;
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

    /// Builds the editors of a product, which may be null.
    void ShowProduct(const std::shared_ptr<const Product>& product, const OptionMap& values);
    /// An open editor keeps what was typed.
    void Show(const OptionMap& values);
    /// Ignores an open editor.
    OptionMap GetValues() const;
    /// Returns the display names of required parameters without a value.
    vector<String> GetMissing() const;

    /// Gives the focus to the list of the first page, without opening an editor.
    void FocusFirst();
    /// Lets the user type the first value at once.
    void EditFirst();
    /// True while a value of the first page has an open editor.
    bool IsEditing() const;
    /// True while an option in the value has an open editor.
    bool IsEditing(const String& name) const;
    /// Takes over what was typed into an open editor, and closes it.
    void Commit();

private:
    PropertyGrid* NewGrid(const String& name);
    void AddBasicPage();
    void AddGridPage(PropertyGrid* grid, const String& restriction, const wxString& title,
                     const wxString& help);
    void AddEnginesPage();
    EngineCheckList* AddEngineList(wxWindow& page, const wxString& title, const wxString& help);
    void AddRestricted(wxWindow* page, const String& restriction, const wxString& title,
                       const wxString& help);
    void UpdateTitles();
    void MarkPage(const wxWindow* page, const wxString& title, bool changed);

    ProductChoice* m_Choice;
    PropertyGrid* m_Basic;
    PropertyGrid* m_Advanced;
    PropertyGrid* m_Events;
    wxWindow* m_EnginesPage;
    EngineCheckList* m_Include;
    EngineCheckList* m_Exclude;
    ParametersPages m_Parameters;
};

}
