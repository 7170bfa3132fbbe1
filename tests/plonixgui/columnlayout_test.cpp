#include <gmock/gmock.h>

#include <support/print.h>

#include "lists/columnlayout.h"

using namespace plonix;
using namespace testing;

namespace {

using ColumnHeader = wxDBListCtrl::ColumnHeader;

ColumnHeader NewColumn(const String& label, int type = 0, const String& custom = {})
{
    ColumnHeader column;
    column.m_Label = label;
    column.m_Width = 80;
    column.m_Type = type;
    column.m_Custom = custom;
    return column;
}

TEST(ColumnLayout, HasTheSameFormAsBefore)
{
    vector<ColumnHeader> columns = {NewColumn("Work"), NewColumn("Job", 1)};
    columns[0].m_Width = 150;
    columns[1].m_Flag = false;
    EXPECT_EQ(ColumnsToString(columns), "Work,150,1,0,;Job,80,0,1,");
}

TEST(ColumnLayout, KeepsEveryCharacter)
{
    const String texts[] = {"a,b", "a;b", "\\",      "\\,", "`", "`;",
                            "``;", "\"",  "\"a;b,c", "ä",   " ", "a\\`,;b"};
    vector<ColumnHeader> columns;
    for (const String& text : texts)
        columns.push_back(NewColumn(text, 19, text));

    const vector<ColumnHeader> read = StringToColumns(ColumnsToString(columns));
    ASSERT_EQ(read.size(), columns.size());
    for (size_t i = 0; i < read.size(); i++) {
        EXPECT_EQ(read[i].m_Label, texts[i]);
        EXPECT_EQ(read[i].m_Custom, texts[i]);
    }
}

TEST(ColumnLayout, SkipsWhatItCannotRead)
{
    const vector<ColumnHeader> columns = StringToColumns("Work,150;Job,80,0,1;;a,b,c,d,e,f");
    ASSERT_EQ(columns.size(), 1u);
    EXPECT_EQ(columns[0].m_Label, "Job");
    EXPECT_FALSE(columns[0].m_Flag);
}

TEST(SortColumns, FollowTheirColumns)
{
    SortColumns sort;
    sort.Choose(2);
    EXPECT_THAT(sort, FieldsAre(2, 0));
    sort.OnMoved(2, 0);
    EXPECT_THAT(sort, FieldsAre(0, 1));
    sort.OnInserted(1);
    EXPECT_THAT(sort, FieldsAre(0, 2));
    sort.OnRemoved(1);
    EXPECT_THAT(sort, FieldsAre(0, 1));
    sort.OnRemoved(0);
    EXPECT_THAT(sort, FieldsAre(0, -1));

    sort = {7, 7};
    sort.Validate(3);
    EXPECT_THAT(sort, FieldsAre(0, -1));
}

}
