#include <gmock/gmock.h>

#include "farm/mergeedits.h"

using namespace plonix;

namespace {

/// Each letter is an item.
vector<char> List(std::string_view items)
{
    return {items.begin(), items.end()};
}

TEST(MergedEdits, ChangeOnlyWhatTheUserHasChanged)
{
    constexpr struct {
        const char* before;
        const char* edited;
        const char* current;
        const char* expected;
    } k_Cases[] = {
        {"ab", "ab", "cba", "cba"},
        {"a", "ab", "cd", "cdb"}, // new pools have the lowest priority
        {"a", "ab", "ba", "ba"},
        {"ab", "b", "cab", "cb"},
        {"ab", "xb", "abc", "xbc"}, // an item was edited
        {"ab", "axyb", "cb", "cxyb"},
        {"ab", "ba", "acb", "bca"},
        {"abc", "cab", "b", "b"},
        {"aa", "a", "aa", "a"},
        {"ab", "ba", "aab", "baa"},
        {"ab", "", "abc", "c"},
    };
    for (const auto& [before, edited, current, expected] : k_Cases) {
        EXPECT_EQ(MergeEdits(List(before), List(edited), List(current)), List(expected))
            << before << " to " << edited << " in " << current;
    }
}

}
