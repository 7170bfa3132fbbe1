#pragma once

#include "farm/watcher.h"
#include "lists/infopanel.h"

namespace plonix {

class Job;
class PropertyGrid;

/// Shows the values of a job, or of one of its units of work.
class JobDetailsPanel : public InfoPanel, public JobWatcher {
public:
    explicit JobDetailsPanel(wxWindow* parent);

    /// Shows `shown` at once, and again after each change of its job. Both may be null.
    void SetJob(const std::shared_ptr<JobInfo>& job, const std::shared_ptr<Job>& shown);
    void DoHide() override;

private:
    void OnUpdate() override;

    PropertyGrid* m_Grid;
    std::shared_ptr<Job> m_Shown;
    bool m_HasRows = false; // those of the shown job's product
};

class EngineDetailsPanel : public InfoPanel, public EngineWatcher {
public:
    explicit EngineDetailsPanel(wxWindow* parent);

    void DoHide() override;

private:
    void OnUpdate() override;

    PropertyGrid* m_Grid;
};

}
