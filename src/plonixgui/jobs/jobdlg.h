#pragma once

#include <memory>
#include <optional>

#include <plonix/handlerlist.h>
#include <wx/filedialogs.h>
#include <wx/wxplonixdlg.h>

#include "farm/sentedits.h"
#include "jobs/jobvalues.h"
#include "jobs/valuedetector.h"

namespace plonix {

class Job;
class JobPages;
class Product;
class PropertyChangedEvent;
class wxpButton;

/// The window in which the user fills in a new job and submits it, or edits a job that has not
/// finished. After "Submit" it edits the job that it has submitted, until that has finished or was
/// deleted.
///
/// An edit sends only the values that the user has changed here. All others follow the job while
/// others change it.
class JobDlg : public wxPlonixDlg, private Receiver {
public:
    /// Shows itself. Without a job, it starts with the values of the last job or with the user's
    /// defaults. A finished job only supplies the values of a new one.
    explicit JobDlg(const std::shared_ptr<const Job>& job = nullptr);
    ~JobDlg() override;

    /// Asks about each window whose edits would be lost if the program ended now. Returns false if the
    /// user wants to keep one.
    static bool MayCloseAll();

    /// Replaces all values. While a job is edited, its type stays.
    void ShowJob(const Job& job);
    /// Does the same for a copy or a stored job, whose creator does not matter: a new job belongs to the
    /// user, and an edited one keeps its own.
    void ShowCopyOf(const Job& job);

private:
    /// Where the job of this window is: in a file or a copy that was not submitted, on its way to the
    /// master, or in the client's list of jobs, until it has ended or was deleted.
    enum class Place { File, Sent, Farm, Ended, Deleted };

    // The window: jobdlg.cpp

    wxSizer* CreateButtons();
    void OnIdle(wxIdleEvent& event);
    void ShowFirstValues();
    void OnProductsReceived();
    void ShowChangedProduct(const std::shared_ptr<const Product>& product);
    void OnProductChosen();
    void ShowProduct(const UID& type);
    /// Shows the current values.
    void ShowValues();
    void ShowMode();
    void ShowTitle();
    bool IsEditing() const;
    /// False for a job from a file that was not submitted yet.
    bool IsEditingJobOfFarm() const { return IsEditing() && m_Place != Place::File; }
    bool MayDiscardEdits();
    bool HasEdits();
    /// Leaves the edit mode when the edited job has finished.
    void OnJobReported(const Job& job);
    /// Leaves the edit mode if the farm no longer has the edited job.
    void CheckWhetherDeleted();
    void StopEditing(Place place);
    void ForgetLearnedFormats();
    void FollowJob(const Job& job);
    /// Shows the values that the master has kept when it received an update.
    void ForgetRefusedEdits();
    void OnDisconnected(wxCommandEvent& event);
    /// Sets a value that the user has not entered.
    void SetValue(const String& name, const String& value);
    void SetCreator(const String& creator);
    /// True if the creator is that of the job that the window was opened to edit.
    bool HasOldCreator() const;
    void OnPropertyChanged(PropertyChangedEvent& event);
    /// Takes over what the user has entered in the pages, and looks for what follows from it. The
    /// values `entered` count even if they are the same as before. Ignores open editors.
    void TakeEdits(const OptionMap& entered = {});
    /// Takes over all edits, also that of an open editor.
    void CommitEdits();
    /// Looks for the values that follow from the next entered one.
    void DetectNext();
    void OnDetected(unsigned id, const DetectedValues& detected);
    void OnRepeat();
    void OnCopy();
    void OnReplace();

    // Submitting: jobsubmission.cpp

    bool TransferDataFromWindow() override;
    void OnSubmit();
    void OnSubmitCopy();
    void EnableJobButtons(bool enable);
    /// Returns false if values are still being detected. The button is then pressed again as soon as
    /// they are known.
    bool HasFinalValues(wxpButton& button);
    /// Asks all questions about a new job or an update. Returns false if the user cancels.
    bool ConfirmSubmission();
    /// Asks the questions about the values. Returns false also if the job would miss frames.
    bool ConfirmValues(bool isNew);
    /// Throws if the range has typing errors, if the job has no frames to render, or if it would write
    /// all of them into one file.
    void CheckFrames(bool isNew);
    /// Throws if the job would not wait for a job that the user has entered.
    void CheckAwaitedJobs(bool isNew);
    /// Asks before "Update" becomes "Submit" because the edited job has ended.
    bool MayReplaceEndedJob();
    /// Asks before a job is submitted without typed or required values.
    bool MayOmitValues(bool isNew);
    /// Returns the pool for a new job, after a question if no engine would take the job. Returns
    /// nothing if the user cancels.
    std::optional<UID> ConfirmPool();
    /// Calls `submit`, and tells the user if the new job or the update fails.
    bool Try(bool isNew, const std::function<void()>& submit);
    std::shared_ptr<Job> CreateJob();
    void SubmitNew(const std::shared_ptr<Job>& job);
    void SubmitEdited();
    void AfterSubmission(const Job& job);

    // Files: jobsubmission.cpp

    void ShowStartValues();
    static std::shared_ptr<Job> ReadFile(const Path& path, unsigned version);
    void SaveFile(const Path& path, const std::shared_ptr<Job>& job);
    void LoadStoredFile(const char* name);
    void SaveStoredFile(const char* name, const std::shared_ptr<Job>& job);
    void WithChosenFile(FilePurpose purpose, const wxString& prompt, const wxString& failure,
                        const std::function<void(const Path&)>& use);
    void OnLoad();
    void OnSave();
    void OnSetDefault();
    void OnSaveDefault();

    JobPages* m_Pages;
    wxpButton* m_SubmitAndClose;
    wxpButton* m_Submit;
    vector<wxpButton*> m_JobButtons; // those that need the final values

    std::shared_ptr<Job> m_Job; // the window's own copy of the job that it edits, or null
    Place m_Place;
    bool m_WasOpenedToEdit; // and the user has not agreed to submit a new job instead
    bool m_HasOpenedEditor = false;

    // A value is edited if the first two differ.
    JobValues m_Values;
    JobValues m_Unedited; // as they were last loaded, reported or submitted
    SentEdits<String> m_Unconfirmed; // edits that were submitted, but not reported yet
    ValueDetector m_Detector;
};

}
