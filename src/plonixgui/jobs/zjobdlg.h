#pragma once

#include <wx/timer.h>

#include <plonix/handlerlist.h>
#include <wx/wxplonixframe.h>

class wxActivityIndicator;
class wxBoxSizer;

namespace plonix {

class wxpButton;
class wxpStaticText;
class ZjobListCtrl;

/// Lists the jobs that the master has archived, and lets the user restore or remove them.
class ZjobDlg : public wxPlonixFrame, private Receiver {
public:
    ZjobDlg();
    ~ZjobDlg() override;

private:
    void CreateControls();
    wxBoxSizer* CreateButtons();
    void ConnectMessages();

    void Refresh();
    void RequestList();
    void OnConnectionChanged(wxCommandEvent& event);
    void ShowState(const wxString& state);
    /// Sends a message about each selected job, whose archive then disappears.
    template <class Request>
    void SendSelected();

    ZjobListCtrl* m_List;
    wxpStaticText* m_State;
    wxActivityIndicator* m_Activity;
    wxpButton* m_Refresh;
    wxTimer m_RefreshPause; // the button is disabled meanwhile
    bool m_Receiving = false; // until the end of the requested list
};

}
