#pragma once

#include <wx/wxpchoice.h>

#include <zelk/uid.h>

#include <vector>

namespace plonix {

/// Chooses one of the unfinished jobs, or none.
class JobSelector : public wxpChoice {
public:
    JobSelector(wxWindow* parent, int id);

    /// Call this once. Omits the job `excluded`.
    void Fill(const UID& excluded);

    /// The null ID if "None" is selected.
    const UID& GetSelectedJob() const;
    /// Sends no event.
    void SelectJob(const UID& job);

private:
    /// One for each entry, in the same order.
    std::vector<UID> m_Jobs;
};

} // namespace plonix
