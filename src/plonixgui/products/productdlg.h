#pragma once

#include <optional>

#include <plonix/handlerlist.h>
#include <wx/wxplonixdlg.h>

#include "products/productedits.h"
#include "products/productpages.h"

namespace plonix {

class wxpButton;

/// The window in which administrators define products. Its list shows the products, or one level of
/// the current product: its parameters, those of a group, or its commands. The page at the right
/// edits the selected item. The farm learns of the changes on OK.
class ProductDlg : public wxPlonixDlg, private Receiver {
public:
    explicit ProductDlg(wxWindow* parent);
    ~ProductDlg() override;

private:
    enum class Level { Products, Parameters, Commands };

    // The window

    wxSizer* CreateList();
    wxSizer* CreatePages();
    wxSizer* CreateButtons();
    bool Validate() override;
    bool TransferDataFromWindow() override;
    bool MayOverwrite();
    bool MayDiscardEdits();
    void ResetToDefault();

    // The items of the shown level. Positions are those in the product, as the list can be filtered.

    size_t CountItems();
    String GetItemName(size_t position);
    MutableParameterInfo GetParameter(size_t position);
    /// The group whose parameters are shown. Empty for the parameters of the product.
    MutableParameterInfo GetGroup();
    bool HasCurrent() const;
    bool IsCurrent(size_t position) const;
    /// Makes an item the current one, or none, and fills the page.
    void SetCurrent(std::optional<size_t> position);
    std::optional<size_t> GetSelectedPosition() const;

    /// Stores what the user has entered. Call this before anything else uses or replaces the items.
    void StorePage();
    void FillList();
    void FillPage();
    void OnSelected();
    void Rename(const wxString& name);

    // Navigation

    void Enter(Level level);
    void EnterGroup();
    void GoBack();
    void ShowLevel(Level level);

    // Commands

    void AddItem();
    void CopyItem();
    void DeleteItem();
    void MoveItem(MoveTo place);
    void ShowNewProduct(const std::shared_ptr<Product>& product);
    void ShowLastItem();
    void ChangeClass();
    void Import();
    void Export();

    ProductEdits m_Edits;
    Level m_Level = Level::Products;
    std::shared_ptr<Product> m_Product; // the current one, or null
    std::optional<size_t> m_Item; // the current parameter or command
    vector<size_t> m_Groups; // the positions of the groups that lead to the shown parameters
    vector<wxString> m_Filters; // of the levels above
    vector<ProductEdits::Entry> m_Products;
    vector<size_t> m_Rows; // the position of the item in each row
    bool m_CloseSilently = false;

    wxpButton* m_Back;
    wxpStaticText* m_Title;
    wxpTextCtrl* m_Filter;
    wxpListBox* m_List;
    ProductPage* m_ProductPage;
    ParameterPage* m_ParameterPage;
    CommandPage* m_CommandPage;
    wxpButton* m_Import;
    wxpButton* m_Export;
};

}
