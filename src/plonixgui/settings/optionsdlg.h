#pragma once

#include <wx/wxplonixdlg.h>

#include <plonix/stringhelpers.h>

#include "settings/optionform.h"

namespace plonix {

class ProductChoice;
class ProductListBox;
class PropertyGrid;
class wxpCheckBox;
class wxpNotebook;

/// Edits the options that this client keeps for its user.
class OptionsDlg : public wxPlonixDlg {
public:
    explicit OptionsDlg(wxWindow* parent);

    /// Stores what has changed.
    void SaveOptions();

private:
    bool Validate() override { return ConfirmUnusable(this, m_Form->GetUnusable()); }

    struct ProductOptions {
        OptionMap values;
        bool autoDetect = true;

        bool operator==(const ProductOptions&) const = default;
    };

    void AddGeneralPage();
    void AddJobOptions(wxWindow* page);
    void AddStartOptions();
    void AddEngineModeOption(wxWindow* page);
    void AddProductPage();
    void AddHiddenProductsPage();

    static ProductOptions ReadProduct(const UID& type);
    static void SaveProduct(const UID& type, const ProductOptions& options);
    void ShowProduct(const UID& type);
    /// Reads the options of the shown product from the controls.
    void KeepProduct();

    wxpNotebook* m_Book;
    std::unique_ptr<OptionForm> m_Form;
    ProductChoice* m_Product;
    wxpCheckBox* m_AutoDetect;
    PropertyGrid* m_Grid;
    ProductListBox* m_Hidden;

    UID m_ShownProduct;
    ProductOptions m_Shown; // what the controls held before the user changed anything
    map<UID, ProductOptions> m_Changed;
};

}
