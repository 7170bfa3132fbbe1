// The program Framewatch against a real master.

#include <filesystem>

#include <plonix/jobfactory.h>
#include <plonix/rendernames.h>
#include <support/display.h>
#include <support/files.h>

#include "client/fixture/desktop.h"
#include "farm/fixture/localfarm.h"

namespace test {
namespace {

TEST(Framewatch, RendersAMissingFrameAgainUnlessAnotherJobIsRenderingIt)
{
    StartDisplay();
    LocalFarm farm;
    farm.StartMaster();
    SimulatedEngine engine(farm.Address(), SimulatedEngine::Describe("engine"));

    const std::string frames = (farm.Directory() / "frames").c_str();
    for (const char* frame : {"/1.exr", "/3.exr"})
        Fill(frames + frame, std::string(1000, 'x'));
    UID type;
    ASSERT_TRUE(JobFactory::FindType("Nuke", type));
    OptionMap values = {{p_Range, "1-3"}, {p_PacketSize, "3"}, {p_ImageFormat, frames + "/%d.exr"}};
    const auto job = farm.Client().Submit(LocalFarm::NewJob(type, values));
    ASSERT_TRUE(job);
    engine.Finish(*engine.StartNext());
    EXPECT_EQ(farm.Client().AwaitEnd(job->ID()), JobStatus::Complete);
    values[p_Status] = std::to_string(JobStatus::Paused);
    ASSERT_TRUE(farm.Client().Submit(LocalFarm::NewJob(type, values)));

    FarmProgram& framewatch = farm.AddProgram("Framewatch", {job->ID().ToString()});
    const auto requeueBadFrames = [&] {
        framewatch.Start();
        ASSERT_TRUE(framewatch.WaitForLog("Finished scanning 3 files"));
        UseDesktop({"search", "--sync", "--onlyvisible", "--name", "Framewatch", "windowactivate",
                    "--sync"});
        // Until the window has the focus and the menu is enabled, the keys have no effect.
        EXPECT_TRUE(WaitFor([&] {
            UseDesktop({"key", "ctrl+b"});
            return framewatch.Log().find(" + Requeue range: ") != std::string::npos;
        }));
    };
    requeueBadFrames();
    const std::shared_ptr<Job> unit = engine.StartNext();
    EXPECT_NE(unit->Parent(), job->ID());
    EXPECT_EQ(unit->Get(p_SubRange), "2");
    EXPECT_EQ(framewatch.Stop(), 0);
    EXPECT_EQ(framewatch.Errors(), "");

    // The next window does not know that frame 2 is being rendered.
    std::filesystem::remove(frames + "/3.exr");
    requeueBadFrames();
    EXPECT_THAT(framewatch.Log(), testing::HasSubstr(" + Requeue range: 3"));
    EXPECT_EQ(framewatch.Stop(), 0);
    EXPECT_EQ(framewatch.Errors(), "");
}

}
}
