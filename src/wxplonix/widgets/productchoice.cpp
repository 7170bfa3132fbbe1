#include <wx/productchoice.h>

#include <wx/app.h>

#include <plonix/jobfactory.h>
#include <plonix/plonixapp.h>
#include <plonix/product.h>
#include <wx/wxplonixmessagebox.h>
#include <wx/wxpstring.h>

namespace plonix {

ProductChoice::ProductChoice(wxWindow* parent, int id) : wxpChoice(parent, id)
{
    if (JobFactory::ListProducts().empty()) {
        Append(_("None Installed"));
        SetSelection(0);
        Disable();
        wxTheApp->CallAfter([] { // the dialog with this control is still being built
            wxPlonixMessageBox(_("No Products are currently available."),
                               "ProductChoiceNoProducts");
        });
        return;
    }
    AppendProducts();
}

bool ProductChoice::FindProducts()
{
    if (!m_Products.empty() || JobFactory::ListProducts().empty())
        return false;
    Clear();
    AppendProducts();
    Enable();
    return !m_Products.empty(); // all of them can be hidden
}

void ProductChoice::AppendProducts()
{
    map<String, UID, String::ciless> products; // by name
    for (const UID& product : JobFactory::ListProducts()) {
        const auto info = JobFactory::GetProduct(product);
        const bool hidden =
            PlonixApp::GetOptions().GetValue("Hide Products", product.ToString(), false);
        if (info && !hidden)
            products.emplace(info->Name(), product);
    }
    for (const auto& [name, product] : products) {
        Append(ToWx(name));
        m_Products.push_back(product);
    }
    if (!m_Products.empty())
        SetSelection(0);
}

UID ProductChoice::GetProduct(int index) const
{
    return index >= 0 && index < std::ssize(m_Products) ? m_Products[index] : UID::Null;
}

UID ProductChoice::GetSelectedProduct() const
{
    return GetProduct(GetSelection());
}

void ProductChoice::SetSelectedProduct(const UID& product)
{
    const auto found = std::ranges::find(m_Products, product);
    if (found == m_Products.end())
        return;
    const int index = static_cast<int>(found - m_Products.begin());
    SetSelection(index);

    wxCommandEvent event(wxEVT_COMBOBOX, GetId());
    event.SetEventObject(this);
    event.SetInt(index);
    event.SetString(GetStringSelection());
    Command(event);
}

}
