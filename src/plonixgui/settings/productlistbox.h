#pragma once

#include <wx/wxpchecklistbox.h>
#include <zelk/uid.h>

namespace plonix {

/// Ticks installed products. IDs of other products stay ticked.
class ProductListBox : public wxpCheckListBox {
public:
    /// With a parameter name, lists only the products that have such a parameter. `showHidden` also
    /// lists the products that the user has hidden.
    ProductListBox(wxWindow* parent, const String& parameter, bool showHidden);

    void CheckProducts(const set<UID>& products);
    set<UID> GetChecked() const;

private:
    vector<UID> m_IDs; // one for each entry
    set<UID> m_Unlisted;
};

/// The products that the user does not want to see.
set<UID> GetHiddenProducts();

}
