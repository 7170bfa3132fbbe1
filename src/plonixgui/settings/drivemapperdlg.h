#pragma once

#include <wx/wxplonixdlg.h>

#include <zelk/uid.h>

namespace plonix {

class ProductListBox;
class wxpCheckListBox;
class wxpTextCtrl;

/// Sets the network shares that the work of some products needs, on several engines at once.
class DriveMapperDlg : public wxPlonixDlg {
public:
    explicit DriveMapperDlg(wxWindow* parent);

    /// Sends the options of the ticked products to the ticked engines. Their other options stay.
    void SendAll() const;

private:
    bool Validate() override;
    wxSizer* AddColumn(const wxString& heading, wxpCheckListBox* list);
    void DetectShares();

    wxpTextCtrl* m_Resources;
    wxpTextCtrl* m_User;
    wxpTextCtrl* m_Password;
    ProductListBox* m_Products;
    wxpCheckListBox* m_Engines;
    vector<UID> m_EngineIDs; // one for each entry
};

}
