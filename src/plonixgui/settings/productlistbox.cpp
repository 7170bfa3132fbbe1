#include "settings/productlistbox.h"

#include <plonix/jobfactory.h>
#include <plonix/plonixapp.h>
#include <plonix/product.h>
#include <wx/wxpstring.h>
#include <zelk/optionsfile.h>

namespace plonix {

set<UID> GetHiddenProducts()
{
    set<UID> hidden;
    for (const auto& [key, value] : PlonixApp::GetOptions().GetSection("Hide Products")) {
        if (const UID product(key, /*throwOnError=*/false); product && value.Bool())
            hidden.insert(product);
    }
    return hidden;
}

ProductListBox::ProductListBox(wxWindow* parent, const String& parameter, bool showHidden)
    : wxpCheckListBox(parent, wxID_ANY)
{
    const set<UID> hidden = showHidden ? set<UID>() : GetHiddenProducts();
    std::multimap<String, UID, String::ciless> products;
    for (const UID& type : JobFactory::ListProducts()) {
        const auto product = JobFactory::GetProduct(type);
        if (product && !hidden.contains(type)
            && (parameter.Empty() || product->GetParam(std::string_view(parameter))))
            products.emplace(product->Name(), type);
    }
    for (const auto& [name, type] : products) {
        Append(ToWx(name));
        m_IDs.push_back(type);
    }
}

void ProductListBox::SetState(const set<UID>& products, bool checked)
{
    m_Unlisted = products;
    for (unsigned i = 0; i < GetCount(); i++)
        Check(i, (m_Unlisted.erase(m_IDs[i]) > 0) == checked);
    wxWindow::Refresh();
}

void ProductListBox::CheckProducts(const set<UID>& products)
{
    SetState(products, /*checked=*/true);
}

set<UID> ProductListBox::GetChecked() const
{
    set<UID> products = m_Unlisted;
    for (unsigned i = 0; i < GetCount(); i++) {
        if (IsChecked(i))
            products.insert(m_IDs[i]);
    }
    return products;
}

void ProductListBox::UncheckProducts(const set<UID>& products)
{
    SetState(products, /*checked=*/false);
}

set<UID> ProductListBox::GetUnchecked(set<UID> before) const
{
    for (unsigned i = 0; i < GetCount(); i++) {
        if (IsChecked(i))
            before.erase(m_IDs[i]);
        else
            before.insert(m_IDs[i]);
    }
    return before;
}

}
