#pragma once

#include <functional>
#include <memory>

namespace plonix {

class EngineInfo;
class JobInfo;
struct WorkInfo;

/// Which of the selected jobs a command applies to.
enum class JobChoice {
    All,
    Changeable, ///< Skips other users' jobs if the master forbids changing them.
    Unfinished ///< Those of the changeable jobs.
};

/// While it exists, the functions below apply to what was selected at its construction. Otherwise a
/// command would skip the records that a filter has hidden while the user answered its question.
class SelectionHold {
public:
    /// Does nothing while there is another one.
    SelectionHold();
    ~SelectionHold();
    SelectionHold(const SelectionHold&) = delete;
    SelectionHold& operator=(const SelectionHold&) = delete;

private:
    const bool m_IsFirst;
};

// These call `operation` for every selected record that still exists, over all lists of its kind and
// in ID order. Call them after the last question to the user. The operation may open dialogs: it
// sees the selection as it was at the call, and only records that still exist when their turn comes.

void OperateOnJobs(JobChoice choice,
                   const std::function<void(const std::shared_ptr<JobInfo>&)>& operation);
void OperateOnEngines(const std::function<void(const std::shared_ptr<EngineInfo>&)>& operation);
void OperateOnWork(const std::function<void(const std::shared_ptr<WorkInfo>&)>& operation);

// These return the first selected record that satisfies the condition, or null.

std::shared_ptr<JobInfo> FindSelectedJob(const std::function<bool(const JobInfo&)>& condition);
std::shared_ptr<EngineInfo>
FindSelectedEngine(const std::function<bool(const EngineInfo&)>& condition);

// Enabling rules for menu commands. They are cheap however much is selected.

bool AnyJobSelected();
bool AnyEngineSelected();
bool AnyWorkSelected();
bool AnyOnlineEngineSelected();
bool AnyOfflineEngineSelected();

}
