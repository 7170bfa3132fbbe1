#include "farm/dispatcher.h"

#include <zelk/calltrace.h>

#include "dispatch/pass.h"
#include "dispatch/userlimits.h"
#include "dispatch/wolthread.h"

namespace plonix {

namespace {

constexpr std::chrono::seconds k_CommandWaitPerPass(1);

}

struct Dispatcher::State {
    /// What one pass leaves for the next.
    struct BetweenPasses {
        JobRows rows;
        UserLimits userLimits;
        GlobalStagger globalStagger;
        CommandThreads commands;
        DispatchLogFile logFile;
    };

    explicit State(Farm& farm) : farm(farm), wakeOnLan(farm) {}

    Farm& farm;
    Guarded<BetweenPasses> betweenPasses; // locked for a whole pass
    Guarded<DispatchWatches> watches;
    JobLastDispatchMap lastDispatches;
    std::atomic<size_t> listCount = 0; // for reports, which must not wait for a pass
    WOLThread wakeOnLan;
};

Dispatcher::Dispatcher(Farm& farm) : m_State(std::make_unique<State>(farm)) {}

Dispatcher::~Dispatcher() = default;

void Dispatcher::ProcessJobs(const Moment& now)
{
    _CallEntry here;

    const auto kept = m_State->betweenPasses.Lock();
    const auto options = Distribution();
    kept->logFile.OpenIfRequested(*options, now.steady);
    kept->commands.ForgetEnded();
    kept->userLimits.Update(options->userLimits);
    kept->rows.Refresh(m_State->farm.jobs, *options);
    m_State->listCount = kept->rows.Lists().size();

    Pass pass{.farm = m_State->farm,
              .now = now,
              .options = *options,
              .rows = kept->rows,
              .lastDispatches = m_State->lastDispatches,
              .globalStagger = kept->globalStagger,
              .commands = kept->commands,
              .commandDeadline = SteadyClock::now() + k_CommandWaitPerPass,
              .limits = PassLimits(kept->userLimits),
              .log = DispatchLog(kept->logFile, m_State->watches.Exchange({}))};
    RunPass(pass);
    pass.log.Deliver(pass.farm, now.steady);
}

void Dispatcher::StartLog(TimePoint now)
{
    m_State->betweenPasses.Lock()->logFile.OpenIfRequested(*Distribution(), now);
}

void Dispatcher::WatchJob(const UID& job, const UID& client)
{
    m_State->watches.Lock()->jobs[job].insert(client);
}

void Dispatcher::WatchEngine(const UID& engine, const UID& client)
{
    m_State->watches.Lock()->engines[engine].insert(client);
}

JobLastDispatchMap& Dispatcher::LastDispatches()
{
    return m_State->lastDispatches;
}

WOLThread& Dispatcher::WakeOnLan()
{
    return m_State->wakeOnLan;
}

void Dispatcher::Clear()
{
    m_State->betweenPasses.With([](State::BetweenPasses& kept) {
        kept.commands = {};
        kept.rows = {};
    });
    m_State->listCount = 0;
    m_State->lastDispatches.Clear();
}

void Dispatcher::ReportStatistics(FILE* out) const
{
    fprintf(out, "Dispatch data:\n\ts_engineCPUsMaxAtData 0 items\n\ts_JobsForPool %zu items\n\n",
            m_State->listCount.load());
    m_State->lastDispatches.ReportStatistics(out);
}

}
