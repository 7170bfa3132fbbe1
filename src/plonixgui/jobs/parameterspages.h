#pragma once

#include <memory>

#include <plonix/stringhelpers.h>
#include <wx/wxppanel.h>

#include "jobs/parameterpresets.h"

namespace plonix {

class Parameter;
class Product;
class PropertyGrid;
class wxpButton;
class wxpChoice;
class wxpNotebook;
class wxpTextCtrl;

/// A page of the job window for a parameter that holds a set of further options, usually those of
/// a renderer's command line. The user types them as text or sets them in a grid, and both always
/// show the same. The user can also store the text as a preset.
class ParametersPage : public wxpPanel {
public:
    /// Inserts itself into the notebook.
    ParametersPage(wxpNotebook& notebook, size_t position, const UID& product,
                   std::shared_ptr<const Parameter> parameter);

    const String& Name() const;
    /// Takes over what was typed into an open editor, and closes it.
    void Commit();
    bool IsEditing() const;
    String GetValue() const;
    void SetValue(const String& value);

private:
    wxSizer* CreatePresetRow();
    void ShowText(const String& value);
    void UpdateTab();
    void SelectPreset(int entry);
    void OnTextChanged();
    void OnGridChanged();
    void OnPresetChosen();
    void AddPreset();
    void DeletePreset();

    wxpNotebook& m_Notebook;
    const std::shared_ptr<const Parameter> m_Parameter;
    ParameterPresets m_Presets;
    wxpChoice* m_Choice;
    wxpButton* m_Delete;
    wxpTextCtrl* m_Text;
    String m_Shown; // until the user changes the text
    PropertyGrid* m_Grid;
};

/// The pages of all such parameters of a product, after the first page of a notebook.
class ParametersPages {
public:
    explicit ParametersPages(wxpNotebook& notebook) : m_Notebook(notebook) {}

    /// Replaces the pages. The product may be null.
    void ShowProduct(const std::shared_ptr<const Product>& product);

    void Commit();
    void ToMap(OptionMap& values) const;
    /// Returns null if there is no such page.
    ParametersPage* Find(const String& name) const;

private:
    wxpNotebook& m_Notebook;
    vector<ParametersPage*> m_Pages; // owned by the notebook
};

}
