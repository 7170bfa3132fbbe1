#include "framefiles.h"

#include <gmock/gmock.h>
#include <support/print.h>
#include <zelk/inifile.h>

#include "analysis.h"
#include "support/application.h"
#include "support/eventually.h"

namespace plonix {
namespace {

FrameFiles NewFiles(size_t count, const String& format = "/frames/%04d.exr")
{
    vector<ExpectedFrame> frames;
    for (int i = 1; i <= static_cast<int>(count); ++i)
        frames.push_back({i, i});
    return FrameFiles(format, std::move(frames));
}

/// A negative size stands for a missing file.
FrameFiles::Found FileOfSize(int size)
{
    return size < 0 ? FrameFiles::Found() : RegularFile{static_cast<uint64>(size), Time(1)};
}

/// Returns one letter for each file: Unchecked, Good, Missing, Small or Odd.
std::string VerdictsOn(const vector<int>& sizes, const AnalysisSettings& settings = {})
{
    FrameFiles files = NewFiles(sizes.size());
    for (size_t i = 0; i < sizes.size(); ++i)
        files.Update(i, FileOfSize(sizes[i]));
    files.Judge(settings);

    std::string verdicts;
    for (size_t i = 0; i < sizes.size(); ++i)
        verdicts += "UGMSO"[static_cast<int>(files.GetVerdict(i))];
    return verdicts;
}

TEST(FrameFiles, AreJudgedByTheirNeighbours)
{
    EXPECT_EQ(VerdictsOn({1000, 1000, 849, 1000, 1000}), "GGOGG");
    EXPECT_EQ(VerdictsOn({1000, 1000, 850, 1000, 1000}), "GGGGG");
    EXPECT_EQ(VerdictsOn({1000, 1000, 1150, 1000, 1000}), "GGGGG");
    EXPECT_EQ(VerdictsOn({1000, 1000, 1151, 1000, 1000}), "GGOGG");
    EXPECT_EQ(VerdictsOn({1000, 400, 1000, -1, 1000}), "GSGMG");
    EXPECT_EQ(VerdictsOn({9000, 499, -1}), "GSM");
    EXPECT_EQ(VerdictsOn({900, 1000, 1000, 1000, 5000}, {.frameOffset = 1}), "GGGGO");
    EXPECT_EQ(VerdictsOn({1000, 1050, 1000, 9000, 950, 1000, 600}), "GGGOGGO")
        << "A damaged file must not make its neighbours bad";
    EXPECT_EQ(VerdictsOn({1000, 1000, 600}), "GGO") << "nor if they have only two";
    EXPECT_EQ(VerdictsOn({1000, 1000, 800, 600, 600}, {.frameOffset = 1}), "GGGGG") << "a fade";
    EXPECT_EQ(VerdictsOn({9000, 1000, 5000}, {.frameOffset = 0}), "GGG");
    EXPECT_EQ(VerdictsOn({600, 1000, 1000}, {.sizeVariation = 150}), "GGG");
    EXPECT_EQ(VerdictsOn({2501, 1000, 1000}, {.sizeVariation = 150}), "OGG");
}

TEST(FrameFiles, AreNotBadBeforeTheirNeighboursAreKnown)
{
    FrameFiles files = NewFiles(3);
    files.Update(0, FileOfSize(1000));
    files.Update(1, FileOfSize(2000));
    EXPECT_TRUE(files.Judge({}));
    EXPECT_EQ(files.GetVerdict(0), Verdict::Good);
    EXPECT_EQ(files.GetVerdict(2), Verdict::Unchecked);
    EXPECT_TRUE(files.BadFiles({}).empty());

    files.Update(2, FileOfSize(1000));
    EXPECT_TRUE(files.Judge({}));
    EXPECT_FALSE(files.Judge({}));
    EXPECT_EQ(files.BadFiles({}), (vector<size_t>{1}));
    EXPECT_TRUE(test::Eventually([] {
        return test::Logged().find("/frames/0002.exr bad: Neighbors") != std::string::npos;
    }));
}

TEST(FrameFiles, HaveOnePathWithoutAPlaceForTheNumber)
{
    const FrameFiles files = NewFiles(9, "/frames/100%%.exr");
    ASSERT_EQ(files.Count(), 1);
    EXPECT_EQ(files.PathOf(0), "/frames/100%.exr");
}

TEST(AnalysisSettings, UseDefaultsForWhatIsNoPositiveNumber)
{
    for (const char* text : {"", " ", "many", "-3", "nan", "inf"}) {
        IniFile options;
        for (const char* key : {o_MinSize, o_FrameOffset, o_SizeVariation, o_Refresh})
            options.SetValue(o_Analysis, key, String(text));
        const AnalysisSettings settings = AnalysisSettings::Read(options);
        EXPECT_EQ(settings.minSize, 500);
        EXPECT_EQ(settings.frameOffset, 5);
        EXPECT_EQ(settings.sizeVariation, 15);
        EXPECT_EQ(settings.refresh.count(), 5000);
    }

    IniFile options;
    options.SetValue(o_Analysis, o_SizeVariation, String("12.5"));
    options.SetValue(o_Analysis, o_FrameOffset, String("0"));
    options.SetValue(o_Analysis, o_MinSize, String("99999999999"));
    options.SetValue(o_Analysis, o_ShowProgress, false);
    const AnalysisSettings settings = AnalysisSettings::Read(options);
    EXPECT_EQ(settings.sizeVariation, 12.5);
    EXPECT_EQ(settings.frameOffset, 0);
    EXPECT_EQ(settings.minSize, 2147483647);
    EXPECT_FALSE(settings.showProgress);
}

}
}
