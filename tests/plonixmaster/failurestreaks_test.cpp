#include <plonix/distributionoptions.h>

#include <plonixlib/distributedjobs.h>

#include "farm/failurestreaks.h"

namespace {

using namespace plonix;
using namespace std::chrono_literals;
using namespace test;

using Seconds = std::chrono::seconds;
constexpr Seconds k_Step = 5s;
using Fault = std::function<bool(Seconds now)>;

Fault Between(Seconds begin, Seconds end)
{
    return [=](Seconds now) { return now >= begin && now < end; };
}

const Fault k_Never = Between(0s, 0s);
const Fault k_Always = Between(0s, Seconds::max());

struct TestJobs {
    int count = 1;
    int frames = 1;
    Seconds frameTime = 1min;
    Seconds interval = 0s; ///< Between the submissions.
    FrameSet badFrames = {};
    bool failsAtFirst = false; ///< Each frame works at its second try.
};

/// Engines that run one unit at a time, in virtual time. A unit that fails does so at once.
class Simulation {
public:
    explicit Simulation(const vector<Fault>& faults)
    {
        for (const Fault& fault : faults)
            m_Engines.push_back({.engine = NewEngine(), .hasFault = fault});
    }

    void Submit(const TestJobs& jobs)
    {
        for (int i = 0; i < jobs.count; ++i) {
            const auto job = NewJobWith<SequenceDistributor>(
                {{p_Range, "1-" + std::to_string(jobs.frames)}, {p_PacketSize, "1"}});
            const int goodFrames = jobs.frames - static_cast<int>(jobs.badFrames.size());
            m_Jobs.push_back({jobs, job, jobs.interval * i, goodFrames});
        }
    }

    /// Returns when the last good frame has ended, or the limit.
    Seconds Run(Seconds limit)
    {
        for (m_Now = 0s; m_Now < limit && !IsDone(); m_Now += k_Step) {
            for (Node& node : m_Engines) {
                if (node.unit && m_Now >= node.end)
                    EndUnit(node);
            }
            for (Node& node : m_Engines) {
                if (!node.unit)
                    FindWork(node);
            }
        }
        return m_Now;
    }

    int FailedUnits() const { return m_FailedUnits; }

private:
    struct Submission {
        TestJobs values;
        std::shared_ptr<Job> job;
        Seconds time;
        int goodFramesLeft;
        FrameSet triedFrames = {};
    };

    struct Node {
        Engine engine;
        Fault hasFault;
        Submission* submission = nullptr;
        std::shared_ptr<Job> unit = nullptr;
        Seconds begin = 0s;
        Seconds end = 0s;
        bool fails = false;
    };

    static TimePoint At(Seconds time) { return TimePoint() + time; }
    TimePoint Now() const { return At(m_Now); }

    bool IsDone() const
    {
        return std::ranges::all_of(m_Jobs,
                                   [](const Submission& each) { return each.goodFramesLeft == 0; });
    }

    bool MayStart(const Job& job, const UID& engine) const
    {
        const DistributionOptions limits;
        const auto ofJob = m_Streaks.Find(job.ID());
        const auto ofEngine = m_Streaks.Find(engine, job.Type(), job.ID());
        return !HasReachedLimit(ofJob.failures, limits.maxTotalJobFailures)
            && !HasReachedLimit(ofEngine.onJob, limits.maxJobFailures)
            && !HasReachedLimit(ofEngine.jobsOfProduct, limits.maxTypeFailures)
            && std::max(ofJob.nextTry, ofEngine.nextTry) <= Now();
    }

    void FindWork(Node& node)
    {
        const UID& engine = node.engine.ID();
        for (Submission& next : m_Jobs) {
            if (next.time > m_Now || !next.job->WorkAvailable() || !MayStart(*next.job, engine))
                continue;

            node.unit = TakeUnit(*next.job, node.engine);
            node.unit->SetParent(next.job->ID());
            node.submission = &next;
            const int frame = FrameRange::Parse(node.unit->Get(p_SubRange)).first;
            const bool isFirstTry = next.triedFrames.insert(frame);
            node.fails = next.values.badFrames.has(frame) || node.hasFault(m_Now)
                || (isFirstTry && next.values.failsAtFirst);
            node.begin = m_Now;
            node.end = m_Now + (node.fails ? k_Step : next.values.frameTime);
            return m_Streaks.UnitSent(next.job->ID(), Now());
        }
    }

    void EndUnit(Node& node)
    {
        const auto unit = std::exchange(node.unit, nullptr);
        const UID& engine = node.engine.ID();
        test::EndUnit(*node.submission->job, *unit,
                      node.fails ? JobStatus::Unsuccessful : JobStatus::Complete);
        m_FailedUnits += node.fails;
        node.submission->goodFramesLeft -= !node.fails;
        if (node.fails)
            m_Streaks.UnitFailed(*unit, engine, At(node.begin), Now());
        else
            m_Streaks.UnitCompleted(*unit, engine, At(node.begin), Now());
    }

    FailureStreaks m_Streaks;
    vector<Node> m_Engines;
    std::deque<Submission> m_Jobs;
    int m_FailedUnits = 0;
    Seconds m_Now = 0s;
};

vector<Fault> Engines(int count, int faulty, const Fault& fault)
{
    vector<Fault> faults(count, k_Never);
    std::fill_n(faults.begin(), faulty, fault); // they are asked first
    return faults;
}

/// Each engine fails once, one after the other.
vector<Fault> EnginesThatFailByChance(int count)
{
    vector<Fault> faults;
    for (int i = 0; i < count; ++i) {
        faults.push_back([unit = 0, i](Seconds) mutable { return unit++ == i; });
    }
    return faults;
}

TEST(FailureStreaksTest, NeitherBrokenEnginesNorBadJobsHoldUpGoodJobs)
{
    const Fault outage = Between(0s, 20min);
    const struct {
        const char* name;
        vector<Fault> engines;
        vector<TestJobs> jobs;
        Seconds limit; ///< The work alone takes about half of this.
    } k_Cases[] = {
        {"failures by chance", EnginesThatFailByChance(24), {{.frames = 720}}, 35min},
        {"one job of a night", Engines(8, 5, k_Always), {{.frames = 1500}}, 10h},
        {"stills", Engines(8, 5, k_Always), {{.count = 40, .interval = 10s}}, 30min},
        {"waiting jobs", Engines(8, 5, k_Always), {{.count = 40, .frames = 6}}, 3h},
        {"engines that break during a job",
         Engines(8, 5, Between(1h, 24h)),
         {{.frames = 1500}},
         10h},
        {"engines that are repaired", Engines(8, 8, Between(0s, 1h)), {{.frames = 400}}, 4h},
        {"20 minutes without licenses", Engines(8, 8, outage), {{.count = 20, .frames = 10}}, 1h},
        {"the same with one engine", Engines(1, 1, outage), {{.count = 3, .frames = 10}}, 2h},
        {"the same with one job", Engines(8, 8, outage), {{.frames = 100}}, 2h},
        {"long frames after 200 s without licenses",
         Engines(4, 4, Between(0s, 200s)),
         {{.frames = 4, .frameTime = 50min}},
         57min},
        {"bad frames in the middle",
         Engines(2, 0, k_Never),
         {{.frames = 100, .frameTime = 5s, .badFrames = FrameSet({46, 55})}},
         8min},
        {"bad frames at both ends",
         Engines(3, 0, k_Never),
         {{.frames = 100, .frameTime = 10s, .badFrames = FrameSet({{1, 8}, {93, 100}})}},
         10min},
        {"a few good frames behind many bad ones",
         Engines(3, 0, k_Never),
         {{.frames = 100, .frameTime = 10s, .badFrames = FrameSet({11, 90})}},
         5min},
        {"frames that work at their second try",
         Engines(4, 0, k_Never),
         {{.frames = 200, .frameTime = 20s, .failsAtFirst = true}},
         40min},
        {"bad jobs that are more urgent",
         Engines(8, 0, k_Never),
         {{.count = 50, .frames = 100, .badFrames = FrameSet({1, 100})},
          {.count = 4, .frames = 40}},
         1h},
        {"a good job after a bad one that failed everywhere",
         Engines(50, 8, k_Always),
         {{.count = 2, .frames = 100, .interval = 2h},
          {.count = 2, .frames = 1000, .interval = 1h, .badFrames = FrameSet({1, 1000})}},
         3h},
        {"bad jobs and broken engines",
         Engines(8, 5, k_Always),
         {{.count = 3, .frames = 100, .badFrames = FrameSet({1, 100})}, {.frames = 300}},
         4h},
    };
    for (const auto& [name, engines, jobs, limit] : k_Cases) {
        Simulation farm(engines);
        for (const TestJobs& each : jobs)
            farm.Submit(each);
        EXPECT_LT(farm.Run(limit), limit) << name;
    }
}

TEST(FailureStreaksTest, AllEnginesMayFollowAUnitThatRunsTwiceAsLongAsTheOneThatFailedLast)
{
    FailureStreaks streaks;
    const auto unit = NewUnit(*NewJobWith<SequenceDistributor>({{p_Range, "1-9"}}));
    const TimePoint now = TimePoint() + 1h;
    for (const Seconds runTime : {1s, 1s, 1s, 99s, 9s})
        streaks.UnitFailed(*unit, UID(/*generate=*/true), now - runTime, now);

    streaks.UnitSent(unit->Parent(), now);
    EXPECT_EQ((streaks.Find(unit->Parent()).nextTry - now) / 1s, 18);
}

TEST(FailureStreaksTest, ABrokenEngineGetsNoMoreWorkAlthoughTheOthersAreAlwaysBusy)
{
    Simulation farm(Engines(8, 1, k_Always));
    farm.Submit({.frames = 1000, .frameTime = 10min});
    EXPECT_LT(farm.Run(48h), 48h);
    EXPECT_LT(farm.FailedUnits(), 60);
}

TEST(FailureStreaksTest, AnOutageIsOneFailureOfAnEngineHoweverManyUnitsItCost)
{
    FailureStreaks streaks;
    const UID broken(/*generate=*/true), good(/*generate=*/true);
    vector<std::shared_ptr<Job>> units;
    for (int i = 0; i < 3; ++i)
        units.push_back(NewUnit(*NewJobWith<SequenceDistributor>({{p_Range, "1-9"}})));
    const UID type = units[0]->Type();
    Seconds now = 0s;
    const auto fail = [&](const Job& unit, Seconds runTime = 1s) {
        now += 1s;
        streaks.UnitFailed(unit, broken, TimePoint() + now - runTime, TimePoint() + now);
    };
    const auto complete = [&](const Job& unit, Seconds begin) {
        streaks.UnitCompleted(unit, good, TimePoint() + begin, TimePoint() + ++now);
    };
    const auto counts = [&](const Job& unit) {
        const auto failures = streaks.Find(broken, type, unit.Parent());
        return std::pair(failures.onJob, failures.jobsOfProduct);
    };

    for (int i = 0; i < 9; ++i)
        fail(*units[i % 3]);
    complete(*units[0], /*begin=*/0s);
    EXPECT_EQ(counts(*units[0]), std::pair(0ull, 0ull)) << "it had begun before the outage";
    for (const auto& unit : units) {
        complete(*unit, now);
        EXPECT_EQ(counts(*unit), std::pair(1ull, 1ull));
    }

    fail(*units[1]);
    complete(*units[1], now);
    EXPECT_EQ(counts(*units[1]), std::pair(2ull, 2ull));

    for (const Seconds runTime : {1s, 9s, 9s}) {
        fail(*units[1], runTime);
        complete(*units[1], now);
        EXPECT_EQ(counts(*units[1]), std::pair(3ull, 2ull)) << "they were sent together";
    }
}

}
