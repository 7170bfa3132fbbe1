// Submits the jobs in a job file, and prints the ID of each one that the master has accepted.
//
//     submit FILE.pj [-Master HOST] [-ConnectTimeout SECONDS]

#include <algorithm>
#include <functional>

#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/jobfile.h>
#include <plonix/jobmessages.h>
#include <plonix/messenger.h>
#include <plonix/plonixclientexecutable.h>
#include <plonix/poolmessages.h>
#include <plonix/productmessages.h>
#include <plonix/rangecheck.h>
#include <zelk/console.h>
#include <zelk/file.h>

namespace {

using namespace plonix;

class Submit : public PlonixClientExecutable {
public:
    bool Startup(CommandLine& commandLine) override
    {
        constexpr const char* k_BeforeSwitches = " ";
        m_File = commandLine.GetArgument(k_BeforeSwitches, 0);
        if (commandLine.GetArgumentCount(k_BeforeSwitches) != 1) {
            stdErr.PutLine("Usage: submit FILE.pj [-Master HOST] [-ConnectTimeout SECONDS]");
            Fail(2);
            return false;
        }
        EndProductsMsg::s_Signal.Connect(
            this, [](const auto&) { Messenger::Send(GetPoolsMsg::Create()); });
        PoolMsg::s_Signal.Connect(this, &Submit::OnFarmKnown);
        JobMsg::s_Signal.Connect(this, &Submit::OnJobAccepted);
        DeleteJobMsg::s_Signal.Connect(this, &Submit::OnJobDeleted);
        return PlonixClientExecutable::Startup(commandLine);
    }

    void Go() override
    {
        PlonixClientExecutable::Go();
        if (m_Jobs.empty() || !m_Unanswered.empty())
            Fail(1);
    }

    /// Ends the program, which then prints the reason.
    bool OnException(const Exception*) override { return false; }

    /// The master does not say which job it has refused. It may still accept others.
    bool RequestHasFailed(const String& reason) override
    {
        stdErr.PutLine(m_File + ": " + reason);
        ++m_RefusedCount;
        StopIfAllAreAnswered();
        return false;
    }

private:
    /// A job file can be read only once the master has sent the products and pools that it names.
    /// They are sent again after a reconnection; jobs keep their IDs then, so none is created twice.
    void OnFarmKnown(const std::shared_ptr<PoolMsg>& message)
    {
        if (m_Jobs.empty())
            NameFileInErrors([&] { ReadAndCheckJobs(message->m_Pools); });
        m_RefusedCount = 0;
        for (const std::shared_ptr<Job>& job : m_Jobs) {
            if (m_Unanswered.contains(job->ID()))
                Messenger::Send(JobMsg::Create(job));
        }
    }

    /// A script can submit many files, so every error names its file.
    void NameFileInErrors(const std::function<void()>& action) const
    {
        try {
            action();
        } catch (const Exception& e) {
            FileException::Throw(m_File, "Submit", "NameFileInErrors", e.Error(), e.Message(),
                                 e.Level(), e.OSError());
        }
    }

    /// Leaves the file to the next connection if this one is lost meanwhile, and the products with it.
    void ReadAndCheckJobs(const map<UID, String>& pools)
    {
        list<std::shared_ptr<Job>> jobs;
        try {
            jobs = ReadNewJobs(m_File, pools);
            std::ranges::for_each(jobs, [](const auto& job) { CheckFrames(*job); });
        } catch (const Exception&) {
            if (!JobFactory::ListProducts().empty())
                throw;
        }
        if (JobFactory::ListProducts().empty())
            return;

        for (const std::shared_ptr<Job>& job : jobs)
            m_Unanswered.insert(job->ID());
        m_Jobs = std::move(jobs);
    }

    /// The master sends a job back once it is on disk.
    void OnJobAccepted(const std::shared_ptr<JobMsg>& message)
    {
        if (PrintID(message->m_Job->ID()))
            PrintAddedNote(*message->m_Job);
        StopIfAllAreAnswered();
    }

    /// The master had accepted the job before the connection was lost, and the job has ended since.
    void OnJobDeleted(const std::shared_ptr<DeleteJobMsg>& message)
    {
        PrintID(message->m_JobID);
        StopIfAllAreAnswered();
    }

    /// Returns false if this is not the first answer about the job.
    bool PrintID(const UID& job)
    {
        if (!m_Unanswered.erase(job))
            return false;
        NameFileInErrors([&] { stdOut.PutLine(job.ToString()); });
        return true;
    }

    void StopIfAllAreAnswered()
    {
        if (m_Unanswered.size() <= m_RefusedCount)
            Signal(0);
    }

    /// The master adds a reason if it has paused the job.
    void PrintAddedNote(const Job& accepted) const
    {
        const auto sent = std::ranges::find(m_Jobs, accepted.ID(), &Job::ID);
        const String added = accepted.Note().Mid((*sent)->Note().Length()).TrimLeft("; ");
        if (added.Empty())
            return;
        stdErr.PutLine(m_File + ": " + added);
        Fail(1);
    }

    Path m_File;
    list<std::shared_ptr<Job>> m_Jobs;
    set<UID> m_Unanswered; ///< Includes refused jobs.
    size_t m_RefusedCount = 0;
};

Submit s_Submit;

}
