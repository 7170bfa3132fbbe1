#include "testfarm.h"

namespace test {
namespace {

TEST(ShellsToNotify, SendsOncePerWatchedKeyUntilTheWatchEnds)
{
    RecordingHost host;
    ShellsToNotify shells(host);
    const Client client = host.AddClient("Client");
    const Client engine = host.AddClient("Engine", k_EngineClient);
    const UID type(true), job(true);
    for (const UID& key : {type, job, job})
        shells.AddWatch(key, client);
    shells.AddWatch(job, engine);

    shells.DoNotify({type, job}, ShutdownMsg::Create());
    shells.DoNotify({job}, ShutdownMsg::Create(), ShellsToNotify::Engines::Skip);
    EXPECT_EQ(host.Take(client).size(), 3u);
    EXPECT_EQ(host.Take(engine).size(), 1u);

    shells.RemoveWatch(type, engine);
    shells.RemoveWatch(job, engine);
    EXPECT_TRUE(shells.IsWatched({type}));
    shells.RemoveClient(client);
    EXPECT_FALSE(shells.IsWatched({type, job}));
}

}
}
