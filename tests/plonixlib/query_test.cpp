#include <gmock/gmock.h>

#include <plonix/query.h>

#include "plonixlib/testjobs.h"
#include "support/application.h"
#include "support/bytes.h"
#include "support/mutate.h"
#include "support/print.h"

using namespace testing;
using namespace plonix;

namespace {

constexpr const char* k_NestedQuery =
    R"(["ANY", ["Name", "NOT contains", "a,\"b"], ["0", ["Priority", "! >", 5]]])";

std::string PackedQuery(const Query& query)
{
    return test::Written([&](OutStream& out) { PackQuery(query, out); });
}

Query UnpackedQuery(const std::string& bytes)
{
    test::BytesIn in(bytes);
    return UnpackQuery(in, k_PlonixVersion);
}

}

TEST(Query, ParsesAndSurvivesTheWire)
{
    using enum SearchElement::Operation;
    const Query expected = {Query::Combination::Any,
                            {{"Name", true, Contains, "a,\"b"}},
                            {{Query::Combination::None, {{"Priority", true, Greater, "5"}}, {}}}};

    EXPECT_EQ(QueryFromJSON(k_NestedQuery), expected);
    EXPECT_EQ(UnpackedQuery(PackedQuery(expected)), expected);
    EXPECT_EQ(PackedQuery(QueryFromJSON(" ")), std::string(17, '\0'));
}

TEST(Query, ReadsTheEscapesOfJSON)
{
    const std::pair<const char*, const char*> cases[] = {
        {R"("J\u00f6rg")", "J\u00f6rg"},
        {R"("\ud83d\ude00!")", "\U0001F600!"},
        {R"("a\/b")", "a/b"},
        {R"("\"a\\b\"")", R"("a\b")"},
        {R"("C:\\u00f6")", R"(C:\u00f6)"},
        {R"("\d+")", R"(\d+)"},
        {R"("C:\new")", R"(C:\new)"},
        {R"("C:\users\ud83d")", R"(C:\users\ud83d)"},
    };
    for (const auto& [json, value] : cases)
        EXPECT_EQ(QueryFromJSON(String("[\"a\", \"=\", ") + json + "]").elements[0].value, value);
}

TEST(Query, ExplainsMalformedInput)
{
    const std::pair<const char*, const char*> cases[] = {
        {"Name", "JSON is not a list: Name"},
        {R"([["a", "b"]])", "Element is not a list: \"a\""},
        {R"([["a", "=", "b"], "any"])", "Element is not a list: \"any\""},
        {R"(["a", "!<=", "b"])", "Cannot determine query operation from: <="},
    };
    for (const auto& [json, message] : cases)
        EXPECT_THAT([&] { QueryFromJSON(json); }, ThrowsMessage<QueryException>(StrEq(message)));
}

TEST(Query, LimitsNesting)
{
    const Query deepest = QueryFromJSON(String('[', 64) + String(']', 64));
    EXPECT_EQ(UnpackedQuery(PackedQuery(deepest)), deepest);

    EXPECT_THROW(QueryFromJSON(String('[', 50'000) + String(']', 50'000)), QueryException);
    EXPECT_THROW(UnpackedQuery(PackedQuery({{}, {}, {deepest}})), QueryException);
}

TEST(Query, SelectsJobs)
{
    const ParameterRow rows[] = {{.name = "Take", .flags = Parameter::JobParameter}};
    const auto job = test::NewJob(test::InstallProduct(rows, "Query Product"),
                                  {{"Name", "Shot12"}, {"Take", "50"}, {"Creator", "J\xF6rg"}});

    const std::pair<const char*, bool> cases[] = {
        {"[]", true},
        {R"(["any"])", false},
        {R"(["Name", "is", "SHOT12"])", true},
        {R"(["Name", "not is", "SHOT12"])", false},
        {R"(["Name.Right:2", ":", "1"])", true},
        {R"(["Name", "matches", "Shot.*"])", true},
        {R"(["Name", "matches", "shot[0-9]+"])", true},
        {R"(["Name", "matches", "hot"])", false},
        {R"(["Name", "before", "SHOT2"])", true},
        {R"(["Priority", ">", "9"])", true},
        {R"(["Take", ">", "9"])", false},
        {R"(["Creator", "=", "J\u00f6rg"])", true},
        {R"(["type", "=", "query product"])", true},
        {R"(["Type", "=", "Other"])", false},
        {R"(["Type", "contains", "Y PRO"])", true},
        {R"([["Take", "=", "50"], ["Name", "=", "x"]])", false},
        {R"(["?", ["Name", "=", "x"], ["*", ["Take", "=", "50"]]])", true},
        {R"(["none", ["Name", "=", "x"], ["Take", "=", "50"]])", false},
        {R"(["none", ["Name", "=", "x"]])", true},
        {R"(["Name", "matches", "("])", false},
        {R"(["Name", "!matches", "("])", false},
        {R"(["any", ["Name.MatchRegex:*", "=", "1"], ["Take", "=", "50"]])", true},
    };
    for (const auto& [json, matches] : cases)
        EXPECT_EQ(job->Found(QueryFromJSON(json)), matches) << json;
}

TEST(Query, ComparesIDsWithoutCase)
{
    const UID id("0a1b2c3d-4e5f-6071-8293-a4b5c6d7e8f9");
    const auto job = test::NewJob();
    job->SetID(id);
    const auto unit = test::NewUnit(*test::NewJob());
    unit->SetID(id);

    const std::pair<const char*, bool> cases[] = {
        {R"(["ID", "=", "0a1b2c3d-4e5f-6071-8293-a4b5c6d7e8f9"])", true},
        {R"(["id", "is", "0A1B2C3D-4E5F-6071-8293-A4B5C6D7E8F9"])", true},
        {R"(["ID", "not is", "0A1B2C3D-4E5F-6071-8293-A4B5C6D7E8F9"])", false},
        {R"(["ID", "=", "0a1b2c3d-4e5f-6071-8293-a4b5c6d7e8f9 "])", false},
        {R"(["ID", "=", "0a1b2c3d"])", false},
        {R"(["ID", ":", "4E5F"])", true},
        {R"(["ID", "matches", "0A1B.*"])", false},
        {R"(["ID", "matches", "0a1b.*"])", true},
        {R"(["ID", "<", "0B"])", true},
        {R"(["ID", ">", "0B"])", false},
        {R"(["ID.Right:4", "=", "E8F9"])", true},
    };
    for (const auto& [json, matches] : cases) {
        EXPECT_EQ(job->Found(QueryFromJSON(json)), matches) << json;
        EXPECT_EQ(unit->Found(QueryFromJSON(json)), matches) << json;
    }
}

TEST(Query, ComparesTimesWithDates)
{
    const Time noon = Time(2027, 1, 31, 12, 0, 0, 0).ConvertToUTC();
    const String milliseconds = std::to_string(noon.TotalMilliseconds());
    const auto job = test::NewJob({}, {{"Created", milliseconds}, {"Name", "2027/01/05"}});

    const std::pair<String, bool> cases[] = {
        {R"(["Created", "before", "2027/02/01"])", true},
        {R"(["Created", "after", "2027/02/01"])", false},
        {R"(["Created", "after", "2027-1-31"])", true},
        {R"(["Created", "before", "2027-01-31T12:00:00.001"])", true},
        {R"(["Created", "before", "2027-01-31T12:00:00.001999"])", true},
        {R"(["Created", "after", "2027/01/31 11:59"])", true},
        {R"(["Created", "not after", "2027/01/31 12:00"])", true},
        {R"(["Created", "<", ")" + milliseconds + "\"]", false},
        {R"(["Created", ">", "99"])", true},
        {R"(["Name", "<", "2027/01/31"])", true},
        {R"(["FinishedTime", "before", "2027/02/01"])", false},
        {R"(["FinishedTime", "not before", "2027/02/01"])", true},
        {R"(["FinishedTime", "after", "2027/02/01"])", false},
        {R"(["FinishedTime", "not after", "2027/02/01"])", false},
        {R"(["Created", "before", "soon"])", false},
        {R"(["Created", "not before", "soon"])", false},
        {R"(["none", ["Created", "before", "12/31/2027"]])", false},
        {R"(["none", ["none", ["Created", "after", "2027/02/30"]]])", false},
    };
    for (const auto& [json, matches] : cases)
        EXPECT_EQ(job->Found(QueryFromJSON(json)), matches) << json;
}

TEST(Query, SurvivesDamage)
{
    const auto job = test::NewJob();
    test::Mutate(k_NestedQuery, [&](auto& json) { job->Found(QueryFromJSON(json)); });
    test::Mutate(PackedQuery(QueryFromJSON(k_NestedQuery)),
                 [&](auto& bytes) { job->Found(UnpackedQuery(bytes)); });
}
