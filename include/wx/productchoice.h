#pragma once

#include <wx/wxpchoice.h>

#include <zelk/uid.h>

#include <vector>

namespace plonix {

/// Chooses one of the installed products that the user has not hidden.
class ProductChoice : public wxpChoice {
public:
    ProductChoice(wxWindow* parent, int id);

    /// Lists the products again if none was installed before. Returns false if nothing has changed.
    bool FindProducts();

    /// The null ID if there is no such entry.
    UID GetProduct(int index) const;
    UID GetSelectedProduct() const;
    /// Sends wxEVT_COMBOBOX, as if the user had chosen the product. Does nothing if it is not listed.
    void SetSelectedProduct(const UID& product);

private:
    void AppendProducts();

    /// One for each entry, in the same order.
    std::vector<UID> m_Products;
};

} // namespace plonix
