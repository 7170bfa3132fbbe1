#pragma once

#include <optional>

#include <wx/timer.h>

#include <wx/wxplonixframe.h>

#include "filechecker.h"
#include "imageformats.h"
#include "watchedjob.h"

class wxGauge;

namespace plonix {

class JobMenu;
class wxpChoice;
class wxpStaticText;

/// Lists the files that a job should have written, and offers commands on them.
class MainWindow : public wxPlonixFrame {
public:
    explicit MainWindow(WatchedJob& job);

    /// Shows what the master has reported about the job.
    void ShowJob(WatchedJob::Change change);
    /// Shows why the master cannot be reached.
    void SetConnectionProblem(const String& problem);
    /// Call this when the master has answered a request for the progress of jobs.
    void OnProgressReported();

private:
    struct MenuRow;
    static const MenuRow k_FileMenu[];
    static const MenuRow k_JobMenu[];

    void LoadIcon();
    void BuildMenus();
    void BuildControls();

    void SetConnected(bool connected);
    /// Shows the list, or says why there is none.
    void UpdateContent();
    wxString ReasonForEmptyList() const;
    void DoGiveHelp(const wxString& help, bool show) override;
    void UpdateStatusBar();
    void UpdateJobMenu();

    // The list

    /// Returns true if another format than before is selected.
    bool AddFormat(const Job& job);
    void SetFormat(int index);
    void RefillList();
    void ClearList();
    /// Does nothing while the checker is in use. Otherwise calls `finished` at the end of the pass.
    void CheckFiles(const FileScan::LookUp& lookUp = RegularFile::Find,
                    const std::function<void()>& finished = {});

    // Commands

    const MenuRow* FindCommand(int id) const;
    bool IsEnabled(const MenuRow& command) const;
    void OnMenu(wxCommandEvent& event);
    void RunJobCommand(int id);
    void OnClose(wxCloseEvent& event);

    void OnSelectBad();
    void OnRequeueSelected();
    void OnRequeueBad();
    void OnDeleteSelected();
    void OnDeleteBad();
    void OnConfig();
    void OnCustomRange();
    void OnChangePaths();

    /// Asks for the progress, looks all files up once more, and calls `act` with the bad ones that are
    /// not unfinished.
    void WithBadFiles(Purpose purpose, std::function<void(const vector<size_t>&)> act);
    void RequeueFiles(const vector<size_t>& files);
    void DeleteFiles(const vector<size_t>& files);

    WatchedJob& m_Job;
    bool m_Connected = false;
    wxString m_ConnectionProblem;
    vector<ImageFormat> m_Formats; // the entries of the choice
    AnalysisSettings m_Settings;
    wxTimer m_RefreshTimer;
    bool m_CommandRunning = false; // the checker works for a command, or will do so
    std::function<void()> m_WaitingCommand; // until the master has reported the progress
    bool m_JobMenuOutdated = false;

    JobMenu* m_JobMenu;
    wxpChoice* m_Choice;
    wxpStaticText* m_Remark; // above the list
    FileList* m_List;
    std::optional<FileChecker> m_Checker;
    wxGauge* m_Gauge;
    wxpStaticText* m_Notice; // in place of the list
    wxSizer* m_ContentSizer;
    wxSizer* m_NoticeSizer;
};

}
