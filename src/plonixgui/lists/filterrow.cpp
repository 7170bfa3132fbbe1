#include "lists/filterrow.h"

#include <wx/intl.h>
#include <wx/sizer.h>

#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>

namespace plonix {

wxSizer* NewFilterRow(wxWindow* parent, const wxString& tooltip,
                      std::function<void(const vector<String>& words)> changed)
{
    auto* const box =
        new wxpTextCtrl(parent, wxID_ANY, "", wxDefaultPosition, wxDefaultSize, wxTE_RICH);
    box->EmptyWithEscape();
    if (!tooltip.empty())
        box->SetToolTip(tooltip);
    box->Bind(wxEVT_TEXT, [changed](wxCommandEvent& event) {
        changed(StringToStrings(FromWx(event.GetString()), ' '));
    });

    auto* const row = new wxBoxSizer(wxHORIZONTAL);
    row->Add(new wxpStaticText(parent, wxID_ANY, _("Filter:")),
             wxSizerFlags().CentreVertical().Border(wxRIGHT));
    row->Add(box, wxSizerFlags(1).CentreVertical());
    return row;
}

}
