#include "base/startup.h"

#include <plonix/jobeventhandler.h>
#include <zelk/application.h>
#include <zelk/failure.h>
#include <zelk/libstatic.h>
#include <zelk/log.h>

namespace plonix {
namespace {

/// Connects the parts of the library with each other and with the application. The order matters:
/// handlers of one event run in the order in which they were connected.
class LibraryStartup final : public LibStatic, public Receiver {
public:
    LibraryStartup() : LibStatic("PlonixLib")
    {
        // A product's parameters can only name installed handlers.
        InstallJobHandlers();
        InstallProcessJobHandlers();
        InstallSequenceJobHandlers();
        ConnectEngineHandlers(*this);

        // Before the handlers of any program.
        ConnectProductMessages(*this);
        ConnectDefaultEngine(*this);
        ConnectModules(*this);
        ConnectRenderJobs(*this);
    }

private:
    void OnLibStartup(CommandLine& commandLine) override
    {
        Application::GetApplication()->StatisticsReport.Connect(this, &LibraryStartup::Report);

        // Later than the modules, so that a product file can replace one of their products.
        ConnectProducts(*this);
        ConnectFailures(*this);
        Start("share files", [this] { ConnectFileServer(*this); });
        Start("prepare the messenger", [&] { PrepareMessenger(commandLine); });
        Start("share logs", [this] { StartLogSharing(*this); });
        Start("run event commands", [this] { m_JobEvents.emplace(); });
    }

    void OnLibCleanup() override
    {
        StopMessengers();
        StopLogSharing();
        m_JobEvents.reset();
    }

    /// A failure must not prevent the following steps.
    static void Start(const char* purpose, std::invocable auto step)
    {
        if (const auto failure = FailureOf(step))
            LogError(String("Unable to ") + purpose + ": " + *failure);
    }

    void Report(FILE* out)
    {
        ReportMessages(out);
        ReportProducts(out);
        ReportJobs(out);
        ReportHistories(out);
        ReportMessengers(out);
    }

    std::optional<JobEventHandler> m_JobEvents;
};

[[maybe_unused]] const auto& s_LibraryStartup = *new LibraryStartup;

}
}
