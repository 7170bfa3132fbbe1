#pragma once

#include <wx/wxpchecklistbox.h>
#include <zelk/uid.h>

namespace plonix {

/// Ticks installed products. Other products keep the state that they were given.
class ProductListBox : public wxpCheckListBox {
public:
    /// With a parameter name, lists only the products that have such a parameter. `showHidden` also
    /// lists the products that the user has hidden.
    ProductListBox(wxWindow* parent, const String& parameter, bool showHidden);

    void CheckProducts(const set<UID>& products);
    set<UID> GetChecked() const;

    // The same for a list of products that are not ticked

    void UncheckProducts(const set<UID>& products);
    /// The products without an entry are taken from `before`.
    set<UID> GetUnchecked(set<UID> before) const;

private:
    /// Makes the state of these products `checked` and that of the others the opposite.
    void SetState(const set<UID>& products, bool checked);

    vector<UID> m_IDs; // one for each entry
    set<UID> m_Unlisted;
};

/// The products that the user does not want to see.
set<UID> GetHiddenProducts();

}
