#include "clientfarm.h"

#include <clocale>

#include "views/viewfilter.h"

using namespace plonix;
using namespace testing;

namespace {

struct Case {
    const char* filter;
    bool passes;
};

class ViewFilters : public test::ClientFarm {};

TEST_F(ViewFilters, SelectJobsByNameAndValues)
{
    setlocale(LC_CTYPE, "C.UTF-8"); // as the client does
    const auto job = AddJob({{p_Name, "Shot 010: lights"},
                             {p_Creator, "Änn"},
                             {p_Priority, "75"},
                             {p_Note, "due \"today\""}});
    for (const auto& [filter, passes] : {Case{"", true},
                                         {"shot", true},
                                         {"shot 020", false},
                                         {"LIGHTS !sky", true},
                                         {"!lights", false},
                                         {"\"010\\: l\"", true},
                                         {"creator: änn", true},
                                         {"creator: bob", false},
                                         {"creator: !bob", true},
                                         {"priority >= 75", true},
                                         {"priority > 75", false},
                                         {"priority < 100", true},
                                         {"creator: änn priority < 50", false},
                                         {"nosuchvalue: x", false}})
        EXPECT_EQ(ViewFilter(filter).Passes(*job), passes) << filter;
}

TEST_F(ViewFilters, CompareTimesAndStatuses)
{
    const Time noon = Time(2026, 12, 1, 12, 0, 0, 0).ConvertToUTC();
    const auto job = AddJob({{p_Name, "plate: final <2>"},
                             {p_Created, std::to_string(noon.TotalMilliseconds())},
                             {p_Creator, "First Last"},
                             {p_Status, "10"}});
    for (const auto& [filter, passes] : {Case{"created<2026/12/02", true},
                                         {"created>2026/12/02", false},
                                         {"created>01.12.2026", true},
                                         {"created>\"2026/12/01 10:00\"", true},
                                         {"created > \"2026/12/01 12:01\" priority>0", false},
                                         {"created<\"0:00\"", true},
                                         {"created<yesterday", true},
                                         {"finishedtime<tomorrow", false},
                                         {"finishedtime>yesterday", false},
                                         {"status<8", false},
                                         {"status>8", true},
                                         {"status=10", true},
                                         {"status=\"timed out\"", true},
                                         {"status: !timed", false},
                                         {"status=paused", false},
                                         {"name:\"plate: final\"", true},
                                         {"name:\"plate\\: final\"", true},
                                         {"name: \"final: plate\"", false},
                                         {"name:plate \"creator:First Last\"", true},
                                         {"\"creator:First Last\"", true},
                                         {"\"creator:Last First\"", false}})
        EXPECT_EQ(ViewFilter(filter).Passes(*job), passes) << filter;
}

TEST_F(ViewFilters, SelectEnginesAndTheirWork)
{
    const auto job = AddJob({{p_Name, "Orbit"}});
    const auto busy = AddEngine("node-01");
    const auto idle = AddEngine("node-02");
    const auto unit = StartUnit(*job, *busy);
    const WorkList::Work work = WorkList::FindWork(unit->ID());
    ASSERT_TRUE(work);

    EXPECT_TRUE(ViewFilter("node-01").Passes(*busy));
    EXPECT_FALSE(ViewFilter("node-01").Passes(*idle));
    EXPECT_TRUE(ViewFilter("pool:").Passes(*idle)) << "unfinished, and in no pool";
    const ViewFilter byWork("orbit", ViewFilter::EnginesByWork);
    EXPECT_TRUE(byWork.Passes(*busy));
    EXPECT_FALSE(byWork.Passes(*idle));
    const ViewFilter byEngine("node-02", ViewFilter::WorkByEngine);
    EXPECT_FALSE(byEngine.Passes(*work));
    EXPECT_TRUE(ViewFilter("node-01", ViewFilter::WorkByEngine).Passes(*work));
}

}
