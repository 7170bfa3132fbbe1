#include "testfarm.h"

namespace test {
namespace {

TEST(Watchers, SendsOncePerWatchedKeyUntilTheWatchEnds)
{
    RecordingHost host;
    Watchers watchers(host);
    const Client client = host.AddClient("Client");
    const Client engine = host.AddClient("Engine", k_EngineClient);
    const UID type(true), job(true);
    for (const UID& key : {type, job, job})
        watchers.AddWatch(key, client);
    watchers.AddWatch(job, engine);

    watchers.Notify({type, job}, ShutdownMsg::Create());
    watchers.Notify({job}, ShutdownMsg::Create(), Watchers::Engines::Skip);
    EXPECT_EQ(host.Take(client).size(), 3u);
    EXPECT_EQ(host.Take(engine).size(), 1u);

    watchers.RemoveWatch(type, engine);
    watchers.RemoveWatch(job, engine);
    EXPECT_TRUE(watchers.IsWatched({type}));
    watchers.RemoveClient(client);
    EXPECT_FALSE(watchers.IsWatched({type, job}));
}

}
}
