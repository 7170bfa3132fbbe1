#pragma once

#include "panels/recordpanel.h"

namespace plonix {

class Job;
class PropertyGrid;

/// Shows the values of a job, or of one of its units of work.
class JobDetailsPanel : public RecordPanel<JobInfo> {
public:
    explicit JobDetailsPanel(wxWindow* parent);

    /// Follows a job and shows `shown`, which is the job or one of its units. Both may be null.
    void SetJob(const std::shared_ptr<JobInfo>& job, const std::shared_ptr<Job>& shown);
    void DoHide() override;

private:
    void OnUpdate() override;

    PropertyGrid* m_Grid;
    std::shared_ptr<Job> m_Shown;
    bool m_HasRows = false; // those of the shown job's product
};

class EngineDetailsPanel : public RecordPanel<EngineInfo> {
public:
    explicit EngineDetailsPanel(wxWindow* parent);

private:
    void OnUpdate() override;

    PropertyGrid* m_Grid;
};

}
