#include <gmock/gmock.h>

#include <wx/menu.h>

#include <support/application.h>
#include <support/print.h>

#include "farm/mastersettings.h"
#include "menus/menubuilder.h"
#include "support/gui.h"

using namespace plonix;
using namespace testing;

namespace {

using MenuBuilder = test::Gui;

constexpr MenuRow k_Rows[] = {
    {.kind = MenuRow::Separator},
    {.id = 1, .label = "One", .restrictions = {"A"}},
    {.kind = MenuRow::Separator},
    {.id = 2, .label = "Two", .restrictions = {"B", "C"}},
    {.kind = MenuRow::Separator},
    {.id = 3, .label = "Three", .offered = ForAdministrators},
    {.kind = MenuRow::Hidden, .id = 4, .label = "Four"},
};

/// Returns the labels, with "-" for separators.
std::vector<std::string> Labels(const MenuState& state)
{
    wxMenu menu;
    AppendRows(menu, k_Rows, state);
    std::vector<std::string> labels;
    for (const wxMenuItem* item : menu.GetMenuItems())
        labels.push_back(item->IsSeparator() ? "-" : item->GetItemLabelText().ToStdString());
    return labels;
}

TEST_F(MenuBuilder, LeavesOutWhatIsNotOffered)
{
    EXPECT_THAT(Labels({.administrator = true}), ElementsAre("One", "-", "Two", "-", "Three"));
    EXPECT_THAT(Labels({}), ElementsAre("One", "-", "Two", "-"));
    MasterSettings::SetRestrictions({{"A", true}});
    EXPECT_THAT(Labels({}), ElementsAre("Two", "-"));
    MasterSettings::SetRestrictions({{"A", false}, {"C", true}});
    EXPECT_THAT(Labels({.administrator = true}), ElementsAre("One", "-", "Three"));
    MasterSettings::Clear();
}

TEST_F(MenuBuilder, TheToolbarOffersWhatTheMenusOffer)
{
    const MenuState connected{.connected = true};
    for (const int id : {k_StartVivizu, k_PauseJob, k_InfoPaneButton}) {
        EXPECT_TRUE(IsOffered(id, connected)) << id;
        EXPECT_EQ(IsOffered(id, {}), id == k_StartVivizu) << id;
    }
    MasterSettings::SetRestrictions({{"Change Job", true}});
    EXPECT_FALSE(IsOffered(k_PauseJob, connected));
    MasterSettings::Clear();
}

TEST_F(MenuBuilder, EachCommandHasOneHandlerAndOneMeaning)
{
    map<int, const MenuRow*> commands;
    const std::function<void(std::span<const MenuRow>)> check = [&](auto rows) {
        for (const MenuRow& row : rows) {
            check(row.rows);
            if (!row.handler)
                continue;
            const auto [found, added] = commands.emplace(row.id, &row);
            EXPECT_TRUE(added || found->second->offered != row.offered) << row.id << row.label;
        }
    };
    for (const BarMenu& menu : GetBarMenus())
        check(menu.rows);

    int last = 0;
    for (const auto& [id, row] : commands) {
        EXPECT_GT(id, last) << row->label;
        last = std::max(id, row->lastID);
        EXPECT_EQ(FindCommand(id)->handler, row->handler);
    }
    EXPECT_EQ(FindCommand(last + 1), nullptr);
}

}
