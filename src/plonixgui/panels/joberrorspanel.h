#pragma once

#include "farm/jobinfo.h"
#include "panels/recordpanel.h"

namespace plonix {

/// Lists the tries of a job's work that have failed or were canceled.
class JobErrorsPanel : public RecordPanel<JobInfo> {
public:
    explicit JobErrorsPanel(wxWindow* parent);

    void SetJob(const std::shared_ptr<JobInfo>& job);
    void DoHide() override;

private:
    class ErrorList;

    void OnUpdate() override;

    ErrorList* m_List;
    HistoryHold m_History;
};

}
