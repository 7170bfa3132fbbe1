#include <wx/jobselector.h>

#include <plonix/appqueries.h>
#include <plonix/job.h>
#include <wx/wxpstring.h>

namespace plonix {

JobSelector::JobSelector(wxWindow* parent, int id) : wxpChoice(parent, id) {}

void JobSelector::Fill(const UID& excluded)
{
    std::multimap<String, UID, String::ciless> jobs; // by name
    const AppQueries& farm = AppQueries::Current();
    for (const UID& id : farm.GetAllJobs()) {
        const std::shared_ptr<Job> job = id == excluded ? nullptr : farm.GetJobByID(id);
        if (job && !job->IsFinished())
            jobs.emplace(job->Name(), id);
    }

    Append(_("None"));
    m_Jobs.push_back(UID::Null);
    for (const auto& [name, id] : jobs) {
        Append(ToWx(name));
        m_Jobs.push_back(id);
    }
    SetSelection(0);
}

const UID& JobSelector::GetSelectedJob() const
{
    const int selection = GetSelection();
    return selection >= 0 && selection < std::ssize(m_Jobs) ? m_Jobs[selection] : UID::Null;
}

void JobSelector::SelectJob(const UID& job)
{
    const auto found = std::ranges::find(m_Jobs, job);
    if (found != m_Jobs.end())
        SetSelection(static_cast<int>(found - m_Jobs.begin()));
}

}
