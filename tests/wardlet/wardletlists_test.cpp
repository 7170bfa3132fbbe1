#include <gmock/gmock.h>
#include <support/print.h>

#include "wardletrequests.h"

namespace plonix {
namespace {

TEST(UserLimitList, EditsOnlyTheNamedUser)
{
    using enum UserLimitRequest::Action;
    const std::tuple<const char*, UserLimitRequest, const char*> cases[] = {
        {"", {Set, "bob", 0}, "bob=0;"},
        {"alice=4;", {Set, "bob", 5}, "alice=4;bob=5;"},
        {"alice=4;bob=2;", {Set, "alice", 1}, "alice=1;bob=2;"},
        {"jimbob=4;bobby=3", {Set, "bob", 1}, "jimbob=4;bobby=3;bob=1;"},
        {"bob=4;bob=3;", {Set, "bob", 1}, "bob=1;"},
        {"alice=4; bob = 2; ", {Set, "bob", 1}, "alice=4;bob=1;"},
        {"jimbob=4;bob=2;eve=1;", {Remove, "bob"}, "jimbob=4;eve=1;"},
        {"alice=4;", {Remove, "Alice"}, "alice=4;"},
        {"alice=4;bob=2;", {RemoveAll}, ""},
    };
    for (const auto& [list, request, edited] : cases)
        EXPECT_EQ(EditUserLimits(list, request), edited) << list;
}

TEST(UserLimitList, PrintsOneLinePerUser)
{
    EXPECT_EQ(FormatUserLimits(""), "\n\n");
    EXPECT_EQ(FormatUserLimits("alice=4;bob;"),
              "\nUser: 'alice' with a worker limit of '4'\n"
              "User: 'bob' with a worker limit of '0'\n\n");
}

Path::Translation Roots(const char* windows, const char* here, const char* mac)
{
    return {{0, Path(windows)}, {1, Path(here)}, {2, Path(mac)}};
}

TEST(TranslationTable, PrintsColumnsOrJSON)
{
    const TranslationTable table = {Roots("S:\\", "/mnt/s", "/Volumes/s"),
                                    Roots("", "/mnt/\"long\"", "")};
    const TranslationTable withoutEmptyRoots = {table[0], {{1, Path("/mnt/\"long\"")}}};
    EXPECT_EQ(TranslationsAsText(table),
              "\n"
              "Windows | * Linux *     | Mac       \n"
              "--------+---------------+-----------\n"
              "S:\\     | (/mnt/s)      | /Volumes/s\n"
              "        | (/mnt/\"long\") |           \n"
              "\n");
    EXPECT_EQ(TranslationsAsText(withoutEmptyRoots), TranslationsAsText(table));
    EXPECT_EQ(TranslationsAsJSON(withoutEmptyRoots), TranslationsAsJSON(table));
    EXPECT_EQ(TranslationsAsJSON({Roots("S:\\", "a\"", "")}), "[[\"S:\\\\\",\"a\\\"\",\"\"]]\n");
    EXPECT_EQ(TranslationsAsText({}), "\n\n");
    EXPECT_EQ(TranslationsAsJSON({}), "[]\n");
}

TEST(TranslationTable, RemovesExactRootsBeforeAdding)
{
    const Path::Translation s = Roots("S:", "/mnt/s", "/s");
    const Path::Translation t = Roots("T:", "/mnt/t", "");
    const auto apply = [&](TranslationChanges changes) { return changes.ApplyTo({s, t}); };

    EXPECT_EQ(apply({{}, {"/mnt/s"}}), TranslationTable{t});
    EXPECT_EQ(apply({{}, {"S:\\"}}), TranslationTable{t}) << "the switch that adds it takes this";
    EXPECT_EQ(apply({{}, {""}}), TranslationTable{s});
    EXPECT_EQ((TranslationChanges{{}, {""}}.ApplyTo({s, {{0, Path("T:")}, {1, Path("/mnt/t")}}})),
              TranslationTable{s})
        << "the master leaves out empty roots after a restart";
    EXPECT_EQ(apply({{}, {"/MNT/S"}}), (TranslationTable{s, t}));
    EXPECT_EQ(apply({{s}, {"S:"}}), (TranslationTable{t, s}));
}

}
}
