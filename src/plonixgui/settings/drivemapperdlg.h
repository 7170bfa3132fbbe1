#pragma once

#include <wx/wxplonixdlg.h>

#include <plonix/stringhelpers.h>

namespace plonix {

class ProductListBox;
class wxpCheckListBox;
class wxpTextCtrl;

/// Sets the network shares that the work of some products needs, on several engines at once.
class DriveMapperDlg : public wxPlonixDlg {
public:
    explicit DriveMapperDlg(wxWindow* parent);

    /// Sends what was typed to the ticked engines, for the ticked products. Their other options stay.
    void SendAll() const;

private:
    bool Validate() override;
    wxSizer* AddColumn(const wxString& heading, wxpCheckListBox* list);
    void DetectShares();

    wxpTextCtrl* m_Resources;
    ProductListBox* m_Products;
    wxpCheckListBox* m_Engines;
    vector<UID> m_EngineIDs; // one for each entry
    OptionMap m_Edited; // what was typed or detected, also if it is empty now
};

}
