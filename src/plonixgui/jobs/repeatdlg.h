#pragma once

#include <memory>

#include <wx/wxplonixdlg.h>

namespace plonix {

class Job;
class wxpButton;
class wxpListBox;
class wxpStaticText;

/// Lists the jobs that were submitted last, the latest first.
///
/// The modal dialog lets the user choose one. The modeless one stays open and opens a job window for
/// each job that the user repeats.
class RepeatDlg : public wxPlonixDlg {
public:
    RepeatDlg(wxWindow* parent, bool modal);
    ~RepeatDlg() override;

    /// Returns a new job with the values of the chosen one. Null if there is none, or if it cannot be
    /// repeated, of which the user has been told.
    std::shared_ptr<Job> GetJob() const;

    /// Opens the modeless dialog, or raises it.
    static void Open();
    /// Lets the modeless dialog show a new submission.
    static void UpdateList();

private:
    void Fill();
    void UpdateButton();
    void OnRepeat();

    wxpStaticText* m_Label;
    wxpListBox* m_List;
    wxpButton* m_OK;
};

}
