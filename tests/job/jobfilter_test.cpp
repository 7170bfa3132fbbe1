#include "jobfilter.h"

#include <gmock/gmock.h>
#include <support/print.h>

#include "plonixlib/testjobs.h"

namespace plonix {
namespace {

class JobFilterTest : public testing::Test {
protected:
    JobFilterTest()
    {
        const UID other = test::InstallProduct();
        Add(m_Type, "shot-a", "Alice", JobStatus::Pending, UID::Null);
        Add(m_Type, "shot-b", "Bob", JobStatus::InProgress, m_Pool);
        Add(other, "test-a", "Bob", JobStatus::Paused, m_Engine);
        Add(other, "test-c", "Carol", JobStatus::Complete, m_Pool);
    }

    /// Returns the names of the jobs that pass.
    String Shown(const String& switches) const
    {
        JobFilter filter;
        if (!filter.Parse(CommandLine("Job List " + switches)) || !filter.ResolveTypes())
            return "refused";
        filter.ResolvePools({{m_Pool, "Night"}});
        filter.ResolveEngines(m_Engine, "node7");

        String names;
        for (const auto& job : m_Jobs) {
            if (!filter.IsHidden(*job))
                AppendSeparated(names, " ", job->Name());
        }
        return names;
    }

    const UID m_Type = test::InstallProduct();
    const UID m_Pool{true};
    const UID m_Engine{true};

private:
    void Add(const UID& type, const char* name, const char* creator, int status, const UID& pool)
    {
        m_Jobs.push_back(test::NewJob(type, {{p_Name, name}, {p_Creator, creator}}));
        m_Jobs.back()->SetStatus(status);
        m_Jobs.back()->SetPool(pool);
    }

    vector<std::shared_ptr<Job>> m_Jobs;
};

using FilterCases = vector<std::pair<String, String>>;

TEST_F(JobFilterTest, RequiresEveryValue)
{
    const FilterCases cases = {
        {"", "shot-a shot-b test-a test-c"},
        {"-name SHOT t-a", "shot-a"},
        {"-Name NOT test", "shot-a shot-b"},
        {"-Creator bob -Name not shot", "test-a"},
        {"-Type " + m_Type.ToString(), "shot-a shot-b"},
        {"-Pool night", "shot-b test-c"},
        {"-Pool " + m_Pool.ToString(), "shot-b test-c"},
        {"-Pool \"whole system\"", "shot-a"},
        {"-Pool NODE7", "test-a"},
        {"-Pool nowhere", ""},
        {"-Pool not nowhere", "shot-a shot-b test-a test-c"},
        {"-Status Queued", "shot-a"},
        {"-Status active", "shot-b"},
        {"-Status Paused", "test-a"},
        {"-Status not Finished", "shot-a shot-b test-a"},
        {"-Status pending,complete", "shot-a test-c"},
        {"-Status -1", "test-a"},
        {"-Status 7", "test-c"},
    };
    for (const auto& [switches, shown] : cases)
        EXPECT_EQ(Shown(switches), shown) << switches.c_str();
}

TEST_F(JobFilterTest, TakesAStatusAsTheClientNamesIt)
{
    const auto job = test::NewJob(m_Type);
    job->SetStatus(JobStatus::PermanentlyFailed);
    for (const auto& [status, passes] :
         {std::pair{"failed", true}, {"complete,failed", true}, {"canceled", false}}) {
        JobFilter filter;
        ASSERT_TRUE(filter.Parse(CommandLine(String("Job List -Status ") + status)));
        EXPECT_EQ(!filter.IsHidden(*job), passes) << status;
    }
}

TEST_F(JobFilterTest, AnyRequiresOneValue)
{
    const FilterCases cases = {
        {"-ANY", "shot-a shot-b test-a test-c"},
        {"-ANY -Name t-b t-c", "shot-b test-c"},
        {"-ANY -Status Active", "shot-b"},
        {"-ANY -Creator Alice -Status Finished", "shot-a test-c"},
        {"-ANY Name -Name test -Type " + m_Type.ToString(), "test-a test-c"},
        {"-ANY name -Creator Alice -Name t-c", "shot-a test-c"},
        {"-ANY Creator -Name shot", ""},
        {"-ANY Nonsense -Name shot t-a", "shot-a"},
    };
    for (const auto& [switches, shown] : cases)
        EXPECT_EQ(Shown(switches), shown) << switches.c_str();
}

TEST_F(JobFilterTest, RefusesMissingValuesAndUnknownProducts)
{
    for (const char* switches :
         {"-Name", "-Name a -Name", "-Name not", "-Pool night not", "-Type Unheard"})
        EXPECT_EQ(Shown(switches), "refused") << switches;
}

}
}
