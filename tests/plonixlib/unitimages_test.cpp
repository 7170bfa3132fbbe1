#include "process/unitimages.h"

#include <gmock/gmock.h>
#include <plonix/stringhelpers.h>

#include "support/print.h"

namespace plonix {
namespace {

TEST(UnitImages, ShowWhichDigitsAreTheFrameAndWhetherFramesAreMissing)
{
    const struct {
        const char* rule;
        const char* frames;
        vector<Path> images;
        const char* patterns = "";
        const char* broken = "";
        const char* learned = ""; // from other units
    } cases[] = {
        {"Digits are something else if there is a number just beyond the frames",
         "2",
         {"page_1.jpg", "page_2.jpg"}},
        {"Numbers far from the frames are those of other images",
         "3",
         {"a.0003.1.exr", "a.0003.3.exr"},
         "a.%04d.1.exr"},
        {"A still can be named after the same frame as the movie of its unit",
         "2",
         {"a_0002.mp4", "a_2.png"}},
        {"A movie says nothing about the images of several frames",
         "9-10",
         {"a.0009.mov", "a.0009.exr", "a.0010.exr"},
         "a.%04d.exr"},
        {"A '-' is a separator if no frame is negative",
         "0",
         {"a_0000-0000.gif"},
         "a_0000-%04d.gif"},
        {"A '-' can be a sign if a frame is negative", "-2", {"cam-2.png"}, "cam%d.png"},
        {"The last number is not certain to be the frame if it is shorter", "2", {"a_0002_2.exr"}},
        {"A number is as short as its shortest one",
         "9-10",
         {"page_9_of_10.png", "page_10_of_10.png"}},
        {"A number behind a letter is less likely the frame",
         "2",
         {"page_2of2.png"},
         "page_%dof2.png"},
        {"The last one of equal numbers is the frame", "5", {"a_5-5.gif"}, "a_5-%d.gif"},
        {"Frames are missing if a longer number lacks them",
         "0-1",
         {"a_0.0000.exr", "a_1.0000.exr"}},
        {"A number of the same length can be a version",
         "1-2",
         {"cam1_1.exr", "cam2_1.exr"},
         "cam%d_1.exr"},
        {"No pattern is certain if a frame lacks layers",
         "1-2",
         {"a.0001.1.exr", "a.0001.2.exr", "a.0001.3.exr", "a.0002.1.exr"}},
        {"A name that changes with the camera is no pattern",
         "1-2",
         {"hall.0001.exr", "bath.0002.exr"}},

        {"The renderer has ended early", "1-4", {"a.0001.exr", "a.0002.exr"}, "", "a.%04d.exr"},
        {"The renderer has begun late", "1-4", {"a.0003.exr", "a.0004.exr"}, "", "a.%04d.exr"},
        {"Numbers must include the first or the last frame", "1-4", {"a.0002.exr", "a.0003.exr"}},
        {"Short numbers must include both", "5-8", {"cam5.png", "cam6.png"}},
        {"Each second frame can be rendered", "1-4", {"a.0001.exr", "a.0003.exr"}},
        {"One image is enough for a learned pattern",
         "1-2",
         {"a.0001.exr"},
         "",
         "a.%04d.exr",
         "a.%04d.exr"},
        {"It is not enough for another pattern", "1-2", {"a.0001.exr"}, "", "", "b.%04d.exr"},
        {"It must show the first frame", "1-2", {"a.0002.exr"}, "", "", "a.%04d.exr"},
        {"It must have a long number", "8-9", {"cam_08.png"}, "", "", "cam_%02d.png"},
        {"The scene can number its images itself",
         "1005-1008",
         {"a_1004.png", "a_1005.png", "a_1006.png"}},
        {"The next frame can show another camera",
         "1-4",
         {"cam1.0001.exr", "cam2.0002.exr"},
         "",
         "",
         "cam1.%04d.exr"},
        {"An image without a number can be the missing one",
         "8-9",
         {"a.0008.exr", "roof.exr"},
         "",
         "",
         "a.%04d.exr"},
        {"Another number of the same length can be the frame",
         "1-4",
         {"a_0001_0001.exr", "a_0001_0002.exr", "a_0002_0001.exr"}},
        {"A shorter number is not the frame",
         "1-4",
         {"a_0001_1.exr", "a_0001_2.exr", "a_0002_1.exr"},
         "",
         "a_%04d_1.exr"},
        {"A number that never changes is not the frame",
         "1-4",
         {"a_0001.0001.exr", "a_0001.0002.exr"},
         "",
         "a_0001.%04d.exr"},
        {"Some frames can lack a layer if another one is complete",
         "1-2",
         {"a.0001.exr", "a.0001.json", "a.0002.json"},
         "a.%04d.json",
         "",
         "a.%04d.exr"},
        {"The numbers of layers do not make a sequence complete",
         "3-4",
         {"a1.0003.exr", "a2.0003.exr", "a3.0003.exr", "a4.0003.exr"},
         "",
         "a1.%04d.exr",
         "a1.%04d.exr"},
        {"Only numbers of frames make a sequence complete",
         "1-4",
         {"a_0.0001.exr", "a_1.0001.exr", "a_2.0001.exr", "a_3.0001.exr", "a_4.0001.exr",
          "a_5.0001.exr", "a_0.0002.exr"},
         "",
         "a_0.%04d.exr"},
    };
    for (const auto& [rule, frames, images, patterns, broken, learned] : cases) {
        const UnitImages unit(images, FrameSet::Parse(frames));
        vector<String> found;
        for (const FramePattern& pattern : unit.FindPatterns())
            found.push_back(pattern.Text());
        EXPECT_EQ(JoinStrings(found, ";"), patterns) << rule;
        const auto lacking = unit.FindBrokenSequence({FramePattern(learned)});
        EXPECT_EQ(lacking ? lacking->Text() : String(), broken) << rule;
    }
}

}
}
