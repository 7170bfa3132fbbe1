#include <optional>

#include <plonix/job.h>
#include <plonix/jobeventhandler.h>
#include <zelk/application.h>
#include <zelk/libstatic.h>

namespace plonix {

namespace {

/// Keeps a JobEventHandler while the application runs.
class JobEventHandlerOwner : public LibStatic {
public:
    JobEventHandlerOwner() : LibStatic("JobEventHander") {}

private:
    void OnLibStartup(CommandLine&) override { m_Handler.emplace(); }
    void OnLibCleanup() override { m_Handler.reset(); }

    std::optional<JobEventHandler> m_Handler;
};

/// Adds the numbers of live jobs and distributors to the statistics report.
class JobReporter : public LibStatic, public Receiver {
public:
    JobReporter() : LibStatic("JobReporter") {}

private:
    void OnLibStartup(CommandLine&) override
    {
        Application::GetApplication()->StatisticsReport.Connect(this, &JobReporter::Report);
    }

    void OnLibCleanup() override { DisconnectAll(); }

    void Report(FILE* out)
    {
        fprintf(out, "%llu Job objects.\n%llu Distributor objcts\n\n", Job::LiveInstances(),
                Job::Distributor::LiveInstances());
    }
};

JobEventHandlerOwner s_JobEventHandlerOwner;
JobReporter s_JobReporter;

}

}
