#pragma once

#include "farm/jobinfo.h"
#include "farm/watcher.h"
#include "lists/infopanel.h"

namespace plonix {

/// Lists the tries of a job's work that have failed or were canceled.
class JobErrorsPanel : public InfoPanel, public JobWatcher {
public:
    explicit JobErrorsPanel(wxWindow* parent);

    /// Shows the job at once.
    void SetJob(const std::shared_ptr<JobInfo>& job);
    void DoHide() override;

private:
    class ErrorList;

    void OnUpdate() override;

    ErrorList* m_List;
    HistoryHold m_History;
};

}
