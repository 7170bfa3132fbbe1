#pragma once

#include "lists/recordlistctrl.h"

namespace plonix {

class ZjobsMsg;

/// Constructed before the list that subscribes to it.
struct ZjobChanges {
    ChangeFeed m_Feed;
};

/// Shows the archived jobs that its owner adds.
class ZjobListCtrl : private ZjobChanges, public RecordListCtrl<ZjobsMsg> {
public:
    explicit ZjobListCtrl(wxWindow* parent);

    void AddZjob(const std::shared_ptr<ZjobsMsg>& job);
    void RemoveZjob(const UID& id);
    /// Removes all jobs, because the master sends the list again.
    void RemoveAll();
    /// Also counts the jobs that the filter hides.
    size_t CountZjobs() const { return m_Jobs.size(); }
    /// Returns null for an unknown job.
    std::shared_ptr<ZjobsMsg> FindZjob(const UID& id) const;
    /// Shows the jobs whose name or date contains the words.
    void SetFilter(std::vector<String> words);

protected:
    std::span<const int> DefaultColumns() const override;
    Records GetAll() const override;
    std::shared_ptr<ZjobsMsg> Find(const UID& id) const override { return FindZjob(id); }

private:
    map<UID, std::shared_ptr<ZjobsMsg>> m_Jobs;
    std::vector<String> m_Words;
};

}
