#include <gmock/gmock.h>

#include <plonix/stringhelpers.h>
#include <support/application.h>
#include <support/print.h>

#include "jobs/parameterpresets.h"
#include "jobs/storeditems.h"
#include "lists/listctrlbase.h"
#include "shell/selectiontracker.h"
#include "views/viewpresets.h"

using namespace plonix;
using namespace testing;

namespace {

TEST(StoredItems, ComeBackAsTheyWere)
{
    const vector<String> lists[] = {
        {}, {"", ""}, {"a"}, {"a,b", "c"}, {"say \"hi\"", "\\", "", "end\\"}, {"ü ", " x"}};
    for (const vector<String>& items : lists)
        EXPECT_EQ(SplitItems(JoinItems(items)), items) << JoinItems(items);

    const vector<String> commands{"true \"1", "sh -c \"a, \\\"b\\\"\"", "C:\\x\\"};
    EXPECT_EQ(SplitItems(StringsToString(commands)), commands);
}

TEST(StoredItems, KeepTheLatestAtTheTopAndOnlyOnce)
{
    vector<String> items{"a", "b", "c"};
    RememberItem(items, "b", 3);
    EXPECT_THAT(items, ElementsAre("b", "a", "c"));
    RememberItem(items, "d", 3);
    EXPECT_THAT(items, ElementsAre("d", "b", "a"));
}

TEST(ParameterPresetsTest, AreFoundAgainAndReplacedWithoutRegardToCase)
{
    const UID product(/*generate=*/true);
    ParameterPresets presets(product, "Render");
    EXPECT_EQ(presets.Store("Fast, \"small\"", "-s 1"), 0u);
    EXPECT_EQ(presets.Store("Slow", "-s 9"), 1u);
    EXPECT_EQ(presets.Store("slow", "-s 8"), 1u);

    ParameterPresets again(product, "Render");
    ASSERT_EQ(again.Names().size(), 2u);
    EXPECT_EQ(again.Get(0), "-s 1");
    EXPECT_EQ(again.Get(1), "-s 8");

    again.Delete(0);
    EXPECT_EQ(ParameterPresets(product, "Render").Names().size(), 1u);
    EXPECT_EQ(ParameterPresets(product, "Render").Get(0), "-s 8");
    EXPECT_TRUE(ParameterPresets(product, "Other").Names().empty());
}

TEST(ParameterPresetsTest, KeepThoseOfOtherWindows)
{
    const UID product(/*generate=*/true);
    ParameterPresets window(product, "Render");
    ParameterPresets other(product, "Render");
    window.Store("Fast", "-s 1");
    other.Store("Slow", "-s 9");
    EXPECT_THAT(ParameterPresets(product, "Render").Names(), ElementsAre("Fast", "Slow"));
    window.Delete(0);
    EXPECT_THAT(ParameterPresets(product, "Render").Names(), ElementsAre("Slow"));
}

TEST(ViewPresetsTest, ReadWhatTheyHaveWritten)
{
    ViewPresets::Views views;
    views.push_back(std::make_unique<View>("Lighting, \"A\" {x}", View::Jobs | View::Engines));
    views.push_back(std::make_unique<View>("Units", View::Work));

    ViewPresets presets;
    OptionMap options = presets.WithPreset("Night \\ shift", views);
    presets.Read(options);
    const OptionMap more = presets.WithPreset("Day", {});
    for (const auto& [name, value] : more)
        options[name] = value;
    presets.Read(options);

    EXPECT_THAT(presets.Names(), ElementsAre("Day", "Night \\ shift"));
    EXPECT_TRUE(presets.Find("Day").empty());
    const ViewPresets::Views read = presets.Find("Night \\ shift");
    ASSERT_EQ(read.size(), 2u);
    EXPECT_EQ(read[0]->Name(), views[0]->Name());
    EXPECT_EQ(read[0]->Lists(), View::Jobs | View::Engines);
    EXPECT_EQ(read[1]->Name(), "Units");
}

TEST(SelectionHistoryTest, StepsBackAndForgetsWhatWasUndone)
{
    const auto entry = [] {
        SelectionHistory::Entry made;
        made.focus = UID(/*generate=*/true);
        made.selection = {made.focus};
        return made;
    };
    const SelectionHistory::Entry entries[] = {entry(), entry(), entry()};
    SelectionHistory history;
    EXPECT_FALSE(history.HasPrevious() || history.HasNext());
    history.Push(entries[0]);
    history.Push(entries[1]);
    EXPECT_EQ(history.Previous().focus, entries[0].focus);
    EXPECT_FALSE(history.HasPrevious());
    EXPECT_TRUE(history.HasNext());
    history.Push(entries[2]);
    EXPECT_FALSE(history.HasNext());
    EXPECT_EQ(history.Previous().focus, entries[0].focus);
    EXPECT_EQ(history.Next().focus, entries[2].focus);
}

TEST(SelectionHistoryTest, HoldsAMillionRecordsAtMost)
{
    SelectionHistory::Entry large;
    for (int i = 0; i < 300'000; i++)
        large.selection.insert(UID(/*generate=*/true));
    SelectionHistory history;
    for (int i = 0; i < 5; i++)
        history.Push(large);
    int steps = 0;
    for (; history.HasPrevious(); steps++)
        history.Previous();
    EXPECT_EQ(steps, 2);
}

}
