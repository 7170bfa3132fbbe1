#include "imageformats.h"

#include <gmock/gmock.h>
#include <plonix/processnames.h>
#include <plonix/rendernames.h>
#include <support/print.h>

#include "plonixlib/testjobs.h"

namespace plonix {
namespace {

TEST(ImageFormats, AreSplitAndJoinedLikeTheWorkerReadsThem)
{
    Path::SetAllTranslations({{{0, "P:/"}, {1, "/projects/"}}});
    const String value = "P:/a.%d.exr; \"/b;c/%04d.exr\";;/d.%d.png";
    const vector<ImageFormat> formats = SplitImageFormats(value, *test::NewJob());
    ASSERT_EQ(formats.size(), 3);
    EXPECT_EQ(formats[0].local, "/projects/a.%d.exr");
    EXPECT_EQ(formats[1].local, "/b;c/%04d.exr");

    EXPECT_EQ(
        JoinImageFormats({formats[2].local, formats[0].local, formats[1].local, "/new;"}, formats),
        "/d.%d.png;P:/a.%d.exr;\"/b;c/%04d.exr\";\"/new;\"");
    Path::SetAllTranslations({});
}

TEST(ImageFormats, AreListedOnceForTheFilesAroundFrame1000)
{
    const auto formats =
        SplitImageFormats("/a.%d.exr;/b.%d.exr;/a.%04d.exr;/c.%03d.exr", *test::NewJob());
    String list;
    for (const ImageFormat& format : formats)
        list += format.local + " ";
    EXPECT_EQ(list, "/b.%d.exr /a.%04d.exr /c.%03d.exr ");
}

TEST(ImageFormats, BeginInTheStartDirectory)
{
    const struct {
        OptionMap values;
        const char* formats;
        const char* expected;
    } cases[] = {
        {{{p_StartDirectory, "/proj"}}, "a.%d.exr;/b.%d.exr", "/proj/a.%d.exr /b.%d.exr"},
        {{{p_StartDirectory, "\"/50% of/\""}}, "a.%d.exr", "/50%% of/a.%d.exr"},
        {{{p_StartDirectory, "P:\\x"}}, "i\\a.%d.exr", "/projects/x/i/a.%d.exr"},
        {{{p_StartDirectory, "/proj"}}, "i\\a.%d.exr", "/proj/i/a.%d.exr"},
        {{{p_StartDirectory, "/proj"}, {p_ImageDir, "/out"}}, "a.%d.exr", "/out/a.%d.exr"},
        // The renderer has reported them by their whole names.
        {{{p_StartDirectory, "/proj"}}, "a.%04d.exr;/proj/a.%04d.exr", "/proj/a.%04d.exr"},
        {{{p_StartDirectory, "/proj"}}, "a.%04d.exr;/proj/a.%d.exr", "/proj/a.%04d.exr"},
        {{{p_StartDirectory, "/proj/s"}}, "../a.%04d.exr;/proj/a.%d.exr", "/proj/s/../a.%04d.exr"},
        // Only the worker knows these directories.
        {{}, "a.%d.exr", "a.%d.exr"},
        {{{p_StartDirectory, "proj"}}, "a.%d.exr", "a.%d.exr"},
        {{{p_StartDirectory, "~/proj"}}, "a.%d.exr", "a.%d.exr"},
        {{{p_StartDirectory, "/proj/$(Environment:SHOT)"}}, "a.%d.exr", "a.%d.exr"},
    };
    Path::SetAllTranslations({{{0, "P:/"}, {1, "/projects/"}}});
    for (const auto& c : cases) {
        const auto job = test::NewJob({{.name = p_StartDirectory}, {.name = p_ImageDir}}, c.values);
        String list;
        for (const ImageFormat& format : SplitImageFormats(c.formats, *job))
            list += format.local + " ";
        EXPECT_EQ(list.Trim(), c.expected);
    }
    Path::SetAllTranslations({});
}

TEST(ImageFormats, AreGuessedFromFileNames)
{
    const struct {
        const char* file;
        const char* expected;
    } cases[] = {
        {"/v2/shot-0010.exr", "/v2/shot-%04d.exr"},
        {"/v2/shot.123.exr", "/v2/shot.%d.exr"},
        {"/v2/still.exr", "/v2/still.exr"},
        {"/50%/0001.exr", "/50%%/%04d.exr"},
        {"0001.exr", "%04d.exr"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(GuessImageFormat(c.file), c.expected);
}

}
}
