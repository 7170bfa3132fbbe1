#include "filerows.h"

#include <gmock/gmock.h>
#include <support/print.h>

namespace plonix {
namespace {

using testing::ElementsAre;

/// Files 1 to 5, of which 2 and 5 are missing.
FrameFiles NewFiles()
{
    FrameFiles files("/frames/%d.exr", {{1, 1}, {2, 2}, {3, 3}, {4, 4}, {5, 5}});
    files.Update(0, RegularFile{3000, Time(30)});
    files.Update(2, RegularFile{1000, Time(20)});
    files.Update(3, RegularFile{1000, Time(10)});
    return files;
}

vector<size_t> Listed(const FileRows& rows)
{
    vector<size_t> files;
    for (int row = 0; row < rows.Count(); ++row)
        files.push_back(rows.FileAt(row));
    return files;
}

TEST(FileRows, AreSortedWithMissingFilesFirst)
{
    const FrameFiles files = NewFiles();
    FileRows rows;
    rows.Reset(files.Count());

    rows.Sort(files, FileColumn::Size, /*ascending=*/true);
    EXPECT_THAT(Listed(rows), ElementsAre(1, 4, 2, 3, 0));
    rows.Sort(files, FileColumn::Size, /*ascending=*/false);
    EXPECT_THAT(Listed(rows), ElementsAre(0, 3, 2, 4, 1));
    rows.Sort(files, FileColumn::Size, /*ascending=*/false);
    EXPECT_THAT(Listed(rows), ElementsAre(0, 3, 2, 4, 1))
        << "after a pass that has changed nothing";
    rows.Sort(files, FileColumn::Date, /*ascending=*/true);
    EXPECT_THAT(Listed(rows), ElementsAre(1, 4, 3, 2, 0));
    rows.Sort(files, FileColumn::Name, /*ascending=*/true);
    EXPECT_THAT(Listed(rows), ElementsAre(0, 1, 2, 3, 4));
}

TEST(FileRows, StaySelectedWhenTheOrderChanges)
{
    const FrameFiles files = NewFiles();
    FileRows rows;
    rows.Reset(files.Count());
    rows.Select(0, true);
    rows.SelectFiles({2, 4});
    rows.Select(2, false);
    rows.Select(3, true);

    rows.Sort(files, FileColumn::Name, /*ascending=*/false);
    EXPECT_THAT(rows.SelectedRows(), ElementsAre(0, 1));
    EXPECT_THAT(rows.SelectedFiles(), ElementsAre(3, 4));
}

TEST(FileRows, ShowOnlyTheNameOfMissingFiles)
{
    const FrameFiles files = NewFiles();
    EXPECT_EQ(FileText(files, 1, FileColumn::Name), "/frames/2.exr");
    EXPECT_EQ(FileText(files, 1, FileColumn::Size), "");
    EXPECT_EQ(FileText(files, 1, FileColumn::Date), "");
    EXPECT_EQ(FileText(files, 0, FileColumn::Size), "2 KB");
    EXPECT_EQ(FileText(files, 0, FileColumn::Date), "0001/01/01 00:00:00");
}

}
}
