#include "clientfarm.h"

#include <filesystem>

#include <plonix/enginemessages.h>

#include "settings/engineedits.h"

using namespace plonix;
using namespace testing;

namespace {

constexpr ParameterRow k_Rows[] = {{.name = "Path", .defaultValue = "/usr"}};

class EditedEngines : public test::ClientFarm {
protected:
    EditedEngines()
    {
        m_First = AddEngine("first")->ID();
        m_Second = AddEngine("second")->ID();
        DiscardSent();
    }

    /// Reports the first engine with a change by somebody else.
    void Report(const std::function<void(Engine&)>& change) const
    {
        const auto message = EngineMsg::Create(*EngineList::FindEngine(m_First));
        change(*message);
        Receive(message);
    }

    EngineEdits m_Edits;
    UID m_First;
    UID m_Second;
};

TEST_F(EditedEngines, AreSentOnlyIfTheyHaveChanged)
{
    m_Edits.Change(m_First, [](Engine&) {});
    m_Edits.Send({m_First, m_Second});
    EXPECT_THAT(TakeSent<EngineMsg>(), IsEmpty());

    m_Edits.Change(m_First, [](Engine& engine) { engine.SetPriority(40); });
    // Somebody else changes another value meanwhile.
    Engine changed;
    changed.Clone(*EngineList::FindEngine(m_First));
    changed.SetNote("busy");
    Receive(EngineMsg::Create(changed));
    m_Edits.Send({m_First, m_Second});
    const auto sent = TakeSent<EngineMsg>();
    ASSERT_EQ(sent.size(), 1);
    EXPECT_EQ(sent[0]->ID(), m_First);
    EXPECT_EQ(sent[0]->Priority(), 40);
    EXPECT_EQ(sent[0]->Note(), "busy");
    m_Edits.Send({m_First, m_Second});
    EXPECT_THAT(TakeSent<EngineMsg>(), IsEmpty());
}

TEST_F(EditedEngines, KeepPoolsThatOthersAssignMeanwhile)
{
    const UID day(/*generate=*/true), night(/*generate=*/true), old(/*generate=*/true),
        test(/*generate=*/true);
    const auto receivePools = [this](const vector<UID>& pools) {
        Engine engine;
        engine.Clone(*EngineList::FindEngine(m_First));
        engine.SetPools(pools);
        Receive(EngineMsg::Create(engine));
    };
    receivePools({old, day});
    m_Edits.Change(m_First, [&](Engine& engine) { engine.SetPools({night, day, old}); });
    receivePools({day, test});
    EXPECT_THAT(m_Edits.GetEngine(m_First).GetAllPools(), ElementsAre(night, day, test));
    m_Edits.Change(m_First, [&](Engine& engine) { engine.RemovePool(test); });
    DiscardSent();
    m_Edits.Send({m_First});
    const auto sent = TakeSent<EngineMsg>();
    ASSERT_EQ(sent.size(), 1);
    EXPECT_THAT(sent[0]->GetAllPools(), ElementsAre(night, day));
}

TEST_F(EditedEngines, KeepWhatOthersChangedInAListThatTheUserSawBefore)
{
    const UID mine(/*generate=*/true), theirs(/*generate=*/true);
    const auto hour = [](int number) { return Time(0, number, 0, 0, 1); };
    Report([&](Engine& engine) {
        engine.RestrictDays(0b10);
        engine.RestrictTimes(hour(8), hour(18));
    });
    const Engine shown = m_Edits.GetEngine(m_First);
    Report([&](Engine& engine) {
        engine.SetPools({theirs});
        engine.DisableProducts({theirs});
        engine.RestrictDays(0b110);
        engine.RestrictTimes(hour(8), hour(20));
    });
    const auto edit = [&](Engine& engine) {
        engine.SetPools({mine});
        engine.DisableProducts({mine});
        engine.RestrictDays(0b1000);
        engine.RestrictTimes(hour(9), hour(18));
    };
    m_Edits.Change(m_First, edit, shown);

    const Engine merged = m_Edits.GetEngine(m_First);
    EXPECT_THAT(merged.GetAllPools(), ElementsAre(theirs, mine));
    EXPECT_EQ(merged.DisabledProducts(), (set<UID>{mine, theirs}));
    EXPECT_EQ(merged.RestrictedDays(), 0b1100);
    EXPECT_EQ(merged.Get(p_RestrictedTimes), "9:00-20:00");
}

TEST_F(EditedEngines, AreKeptUntilTheMasterReportsThem)
{
    const auto edit = [this](signed char priority) {
        m_Edits.Change(m_First, [=](Engine& engine) { engine.SetPriority(priority); });
        m_Edits.Send({m_First});
    };
    const auto priority = [this] { return m_Edits.GetEngine(m_First).Priority(); };
    edit(40);
    Report([](Engine& engine) { engine.SetNote("busy"); });
    DiscardSent();
    m_Edits.Change(m_First, [](Engine& engine) { engine.SetUseCores(2); });
    m_Edits.Send({m_First});
    EXPECT_EQ(TakeSent<EngineMsg>().at(0)->Priority(), 40);

    edit(30);
    Report([](Engine& engine) { engine.SetPriority(40); });
    EXPECT_EQ(priority(), 30) << "the first edit came back";
    Report([](Engine& engine) { engine.SetPriority(30); });
    Report([](Engine& engine) { engine.SetPriority(40); });
    EXPECT_EQ(priority(), 40) << "somebody else has changed it since then";

    edit(20);
    DiscardSent();
    m_Edits.OnDisconnected();
    Refresh::OnConnected();
    m_Edits.Send({m_First});
    EXPECT_EQ(TakeSent<EngineMsg>().at(0)->Priority(), 20) << "the connection was lost";
}

TEST_F(EditedEngines, AreReturnedIfSomebodyHasRemovedThem)
{
    m_Edits.Change(m_First, [](Engine& engine) { engine.SetPriority(40); });
    for (const UID& engine : {m_First, m_Second})
        Receive(RemoveEngineMsg::Create(engine));
    DiscardSent();
    EXPECT_THAT(m_Edits.Send({m_First, m_Second}), ElementsAre(m_First));
    EXPECT_THAT(TakeSent<EngineMsg>(), IsEmpty());
}

TEST_F(EditedEngines, StoreAnEmptiedFieldOnlyToOverrideADefault)
{
    const auto empty = [this] {
        m_Edits.Change(m_First, [](Engine& engine) { engine.Set(p_UseGPUs, ""); });
        return m_Edits.GetEngine(m_First).Has(p_UseGPUs);
    };
    Report([](Engine& engine) { engine.Set(p_UseGPUs, "2"); });
    EXPECT_FALSE(empty());
    const auto defaults = DefaultEngineMsg::Create();
    defaults->Set(p_UseGPUs, "4");
    Receive(defaults);
    EXPECT_TRUE(empty());
    PlonixObject::Erase(k_DefaultEngineID);
}

TEST_F(EditedEngines, TakeOverEverythingButTheNoteAndTheMachine)
{
    const UID pool(/*generate=*/true);
    m_Edits.Change(m_First, [&](Engine& engine) {
        engine.SetPools({pool});
        engine.SetUseCores(16);
    });
    Engine small;
    small.Clone(*EngineList::FindEngine(m_Second));
    small.SetNote("small");
    small.SetMaxCores(4);
    Receive(EngineMsg::Create(small));

    m_Edits.Copy(m_First, m_Second);
    const Engine copy = m_Edits.GetEngine(m_Second);
    EXPECT_THAT(copy.GetAllPools(), ElementsAre(pool));
    EXPECT_EQ(copy.UseCores(), 4);
    EXPECT_EQ(copy.Note(), "small");
    EXPECT_EQ(copy.Name(), "second");

    m_Edits.RemovePool(pool);
    EXPECT_THAT(m_Edits.GetEngine(m_Second).GetAllPools(), IsEmpty());
    m_Edits.Reset(m_Second);
    EXPECT_TRUE(m_Edits.IsDefault(m_Second));
}

TEST_F(EditedEngines, AreReadableByTheirUserOnlyIfTheyContainAPassword)
{
    static constexpr ParameterRow s_Rows[] = {{.name = "User"}, {.name = "Password"}};
    const UID product = test::InstallProduct(s_Rows);
    const Path path = (TempDir() + "engine.ini").c_str();
    const auto save = [&](const char* option) {
        m_Edits.SetOption(m_First, product, option, "render");
        SaveEngineFile(path, m_Edits.GetEngine(m_First), m_Edits.GetAllOptions(m_First));
        return std::filesystem::status(path.c_str()).permissions();
    };
    using std::filesystem::perms;
    EXPECT_NE(save("User") & perms::others_read, perms::none);
    EXPECT_EQ(save("Password"), perms::owner_read | perms::owner_write);
}

TEST_F(EditedEngines, SendOptionsThatDifferFromTheDefaults)
{
    const UID product = test::InstallProduct(k_Rows);
    m_Edits.SetOption(m_First, product, "Path", "/usr");
    m_Edits.Send({m_First, m_Second});
    EXPECT_THAT(TakeSent<EngineOptionsMsg>(), IsEmpty());
    m_Edits.SetOption(m_First, product, "Path", "/opt");
    EXPECT_FALSE(m_Edits.IsDefault(m_First));
    m_Edits.Send({m_First, m_Second});
    const auto sent = TakeSent<EngineOptionsMsg>();
    ASSERT_EQ(sent.size(), 1);
    EXPECT_THAT(sent[0]->m_Engines, ElementsAre(m_First));
    EXPECT_THAT(sent[0]->m_Options, ElementsAre(Pair("Path", "/opt")));
}

}
