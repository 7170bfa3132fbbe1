#include "imageformats.h"

#include <gmock/gmock.h>
#include <support/print.h>

namespace plonix {
namespace {

TEST(ImageFormats, AreSplitAndJoinedLikeTheWorkerReadsThem)
{
    Path::SetAllTranslations({{{0, "P:/"}, {1, "/projects/"}}});
    const String value = "P:/a.%d.exr; \"/b;c/%04d.exr\";;/d.%d.png";
    const vector<ImageFormat> formats = SplitImageFormats(value);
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
    const auto formats = SplitImageFormats("/a.%d.exr;/b.%d.exr;/a.%04d.exr;/c.%03d.exr");
    String list;
    for (const ImageFormat& format : formats)
        list += format.local + " ";
    EXPECT_EQ(list, "/b.%d.exr /a.%04d.exr /c.%03d.exr ");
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
