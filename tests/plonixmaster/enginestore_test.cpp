#include <plonix/engineevents.h>
#include <plonix/enginemessages.h>
#include <plonix/poolmessages.h>
#include <plonix/settingevents.h>
#include <support/application.h>
#include <support/files.h>

#include "mirror/engineupdates.h"
#include "mirrorstream.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr ParameterRow k_EngineOptionRows[] = {
    {.name = "Threads", .flags = Parameter::Engine | Parameter::Option, .defaultValue = "4"},
    {.name = "Verbose", .flags = Parameter::Engine | Parameter::Option, .defaultValue = "0"},
};

class EngineStore : public testing::Test {
protected:
    std::shared_ptr<ClientEngine> Add(const String& name, const OptionMap& values = {},
                                      const UID& id = UID(true))
    {
        Engine engine;
        engine.SetID(id);
        engine.SetName(name);
        const auto record = farm->engines.FindOrInsert(engine).first;
        for (const auto& [key, value] : values)
            record->Set(key, value);
        farm->engines.Save(record);
        return record;
    }

    vector<String> Order() const
    {
        vector<String> names;
        for (const auto index = farm->engines.GetIndex(); const auto& engine : *index)
            names.push_back(engine->Name());
        return names;
    }

    void ChangeDefault(const char* name, const String& value)
    {
        EngineDefaultChangedEvt event;
        event.current = CommonEngine::GetDefault();
        event.current.Set(name, value);
        CommonEngine::ApplyDefault(event.current);
        event.Trigger();
    }

    void SendDefaultOptions(const UID& type, const OptionMap& options)
    {
        const auto message = DefaultEngineOptionsMsg::Create();
        message->m_ProductID = type;
        message->m_Options = options;
        farm.Receive(client, message);
    }

    void SendPools(const map<UID, String>& pools)
    {
        const auto message = PoolMsg::Create();
        message->m_Pools = pools;
        farm.Receive(client, message);
    }

    Path FileOf(const Engine& engine) const
    {
        return farm.directory / (engine.ID().ToString() + ".engine");
    }

    TestFarm farm;
    const Client client = farm.host.AddClient("Client");
};

std::shared_ptr<Job> UnitWith(const OptionMap& values)
{
    return NewUnit(*NewJob({}, values));
}

unsigned ModeOf(const Path& file)
{
    return static_cast<unsigned>(std::filesystem::status(file.c_str()).permissions());
}

// The record

TEST_F(EngineStore, CountsAUnitOnceAndReleasesEverythingEvenIfItWasLost)
{
    const auto engine = Add("Node", {{p_UseGPUs, "3"}, {p_Status, "1"}});
    const auto first = UnitWith({{p_CPUs, "4"}, {p_RAM, "100"}, {p_GPUs, "0,2"}});
    const auto second = UnitWith({{p_CPUs, "2"}, {p_RAM, "50"}, {p_GPUs, "-1"}});
    EXPECT_TRUE(engine->InsertRunningWork(*first));
    EXPECT_FALSE(engine->InsertRunningWork(*second));
    engine->InsertRunningWork(*first);
    engine->AddPendingWork(first->ID(), TimePoint(1s));
    EXPECT_EQ(engine->GetLoad().cpus, 6);
    EXPECT_EQ(engine->GetLoad().ram, 150);
    EXPECT_THAT(engine->ReadyGPUs(), ElementsAre("1"));

    EXPECT_EQ(engine->SetOffline(/*asleep=*/true), (set<UID>{first->ID(), second->ID()}));
    EXPECT_EQ(engine->Status(), Engine::k_Asleep);
    EXPECT_EQ(engine->GetLoad().units, 0);
    engine->InsertRunningWork(*second);
    EXPECT_EQ(engine->GetLoad().cpus, 2);

    EXPECT_TRUE(engine->DelRunningWork(first->ID()));
    EXPECT_THAT(engine->ReadyGPUs(), ElementsAre("0", "1", "2"));
    EXPECT_THAT(engine->TakePendingWork(TimePoint(2s)), IsEmpty());
    EXPECT_FALSE(engine->IsWorkingOnJob(first->Parent()));
    EXPECT_EQ(engine->Report(),
              "\n\tNode: \n\tJobs----\n\t" + second->Parent().ToString() + ": 1\n\tWork----\n\t"
                  + second->ID().ToString() + "\n");
}

TEST_F(EngineStore, NeverFreesAGPUThatAUnitHolds)
{
    const auto engine = Add("Node", {{p_UseGPUs, "1"}, {p_Status, "1"}});
    Engine stale(*engine);
    const auto lost = UnitWith({{p_GPUs, "0"}});
    const auto reported = UnitWith({{p_GPUs, "0"}});
    engine->InsertRunningWork(*lost);
    engine->InsertRunningWork(*reported);

    engine->DelRunningWork(lost->ID());
    EXPECT_THAT(engine->ReadyGPUs(), IsEmpty());

    stale.SetStatus(Engine::k_Offline);
    stale.Set(p_UseGPUs, "2");
    engine->ReplaceValues(stale);
    EXPECT_THAT(engine->ReadyGPUs(), ElementsAre("1"));
    EXPECT_TRUE(engine->Online());
}

TEST_F(EngineStore, ReportsEachOverduePendingUnitOnce)
{
    const auto engine = Add("Node");
    const auto early = UnitWith({}), late = UnitWith({}), started = UnitWith({});
    for (const auto& [unit, sent] : {std::pair{early, 1s}, {late, 3s}, {started, 1s}}) {
        engine->InsertRunningWork(*unit);
        engine->AddPendingWork(unit->ID(), TimePoint(sent));
    }
    engine->DelPendingWork(started->ID());

    EXPECT_THAT(engine->TakePendingWork(TimePoint(2s)), ElementsAre(early->ID()));
    EXPECT_THAT(engine->TakePendingWork(TimePoint(3s)), ElementsAre(late->ID()));
    EXPECT_EQ(engine->GetLoad().units, 3);
}

// The collection

TEST_F(EngineStore, OrdersByOwnOrInheritedPriorityAndThenByID)
{
    Add("Inherits B", {}, UID("bbbbbbbb-0000-0000-0000-000000000000"));
    Add("Inherits A", {}, UID("aaaaaaaa-0000-0000-0000-000000000000"));
    const auto low = Add("Low", {{p_Priority, "-2"}});
    const auto high = Add("High", {{p_Priority, "70"}});
    EXPECT_THAT(Order(), ElementsAre("High", "Inherits A", "Inherits B", "Low"));

    const auto index = farm->engines.GetIndex();
    farm->engines.Save(high);
    EXPECT_EQ(farm->engines.GetIndex(), index) << "an unchanged order was rebuilt";

    low->SetPriority(100);
    farm->engines.Save(low);
    ChangeDefault(p_Priority, "80");
    EXPECT_THAT(Order(), ElementsAre("Low", "Inherits A", "Inherits B", "High"));
}

TEST(PackedEngineHistory, KeepsEachTextWithItsElementWhenTheLimitChanges)
{
    const std::pair<const char*, uint64> pushes[] = {
        {"one", 9}, {"", 9}, {"three", 9}, {"4", 9}, {"fifth", 4}, {"six", 2}, {"", 2}, {"8", 0}};
    const auto fields = [](const EngineHistoryElement& e) {
        return std::tie(e.time, e.id, e.text);
    };

    EngineHistory plain;
    PackedEngineHistory packed;
    EXPECT_FALSE(packed.Newest());
    for (int i = 0; const auto& [text, limit] : pushes) {
        const EngineHistoryElement element{Time(++i), UID(true), text};
        EXPECT_FALSE(packed.Contains(element));
        plain.Push(element, limit);
        packed.Push(element, limit);

        SCOPED_TRACE(i);
        EXPECT_TRUE(std::ranges::equal(packed.Unpack(), plain, {}, fields, fields));
        EXPECT_EQ(packed.Newest().value().text, text);
        EXPECT_TRUE(packed.Contains(element));
        EXPECT_FALSE(packed.Contains({element.time, element.id, "other"}));
    }
}

TEST_F(EngineStore, LoadsRecordsOfflineAndAwaitsThoseThatWereOnline)
{
    const UID type = InstallProduct(k_EngineOptionRows);
    PlonixApp::GetOptions().SetValue("Distribution", "MaxEngineHistoryItems", 2);
    const auto saved = Add("Online", {{p_Status, "1"}, {p_ReadyGPUs, "3"}, {p_Priority, "7"}});
    Add("Asleep", {{p_Status, "-1"}});
    saved->SetTypeOptions(type, {{"Threads", "4"}, {"Password", "secret"}});
    for (const char* text : {"one", "two", "three"}) {
        saved->PushHistoryElement(text, UID::Null);
        farm->engines.Save(saved, Engines::Change::HistoryOnly);
    }

    farm.Restart();
    const auto loaded = farm->engines.Find(saved->ID());
    ASSERT_TRUE(loaded);
    EXPECT_FALSE(loaded->Online());
    EXPECT_FALSE(loaded->Has(p_ReadyGPUs));
    EXPECT_EQ(loaded->Priority(), 7);
    EXPECT_EQ(loaded->TypeOptions()[type], (OptionMap{{"Password", "secret"}}));
    EXPECT_EQ(ModeOf(FileOf(*loaded)), 0600u);
    ASSERT_EQ(loaded->History().size(), 2u);
    EXPECT_EQ(loaded->History().front().text, "two");

    EXPECT_THAT(farm->engines.AwaitedEngines(), ElementsAre(loaded));
    loaded->SetStatus(Engine::k_Online);
    farm->engines.Save(loaded);
    EXPECT_THAT(farm->engines.AwaitedEngines(), IsEmpty());
}

TEST_F(EngineStore, SetsADamagedFileAsideAndReadsTheOldFormat)
{
    const auto damaged = Add("Damaged"), old = Add("Old");
    farm.Stop();
    const std::string cut = Content(FileOf(*damaged).c_str()).substr(0, 30);
    Fill(FileOf(*damaged).c_str(), cut);
    std::string withoutHistory = Content(FileOf(*old).c_str());
    withoutHistory.replace(0, 4, "\x04\x00\x0f\x40", 4).resize(withoutHistory.size() - 4);
    Fill(FileOf(*old).c_str(), withoutHistory);
    (farm.directory / "directory.engine").MakeDir();

    farm.Start();
    EXPECT_THAT(Order(), ElementsAre("Old"));
    EXPECT_FALSE(File::Exists(FileOf(*damaged)));
    EXPECT_EQ(Content((farm.directory / "invalid" / FileOf(*damaged).Leaf()).c_str()), cut);
}

TEST_F(EngineStore, ErasesOnlyEnginesThatAreAndStayAway)
{
    const auto online = Add("Online", {{p_Status, "1"}});
    const auto gone = Add("Gone", {{p_Status, "-1"}});
    const auto returning = Add("Returning"), connecting = Add("Connecting");
    farm->Flush();

    EXPECT_FALSE(farm->engines.Erase(online->ID()));
    for (const auto& engine : {gone, returning, connecting})
        EXPECT_TRUE(farm->engines.Erase(engine->ID()));
    Add("Returning", {}, returning->ID());
    connecting->SetStatus(Engine::k_Online);
    farm->engines.Save(connecting);
    farm->engines.Save(gone);

    farm.Restart();
    EXPECT_THAT(Order(), testing::UnorderedElementsAre("Online", "Returning", "Connecting"));
}

// Defaults

TEST_F(EngineStore, SavesChangedDefaultsAndRemovesThemFromTheEngines)
{
    EXPECT_EQ(CommonEngine::GetDefault().RestrictedDays(), 62);
    const UID type = InstallProduct(k_EngineOptionRows);
    const UID engineID = Add("Node", {{p_UseCores, "8"}})->ID();
    farm->engines.Find(engineID)->SetTypeOptions(type, {{"threads", "16"}, {"Verbose", "1"}});

    ChangeDefault(p_UseCores, "8");
    SendDefaultOptions(type, {{"Threads", "16"}, {"Unknown", "1"}});
    const auto engine = farm->engines.Find(engineID);
    EXPECT_FALSE(engine->Has(p_UseCores));
    EXPECT_EQ(engine->TypeOptions()[type], (OptionMap{{"Verbose", "1"}}));

    farm.Stop();
    ProductManager::SetDefaults(type, {{"Threads", "4"}});
    farm.Start();
    EXPECT_TRUE(JobFactory::GetProduct(type)->IsDefaultParam("Threads", "16"));
    EXPECT_EQ(farm->defaultEngine.ProductDefaults()[type], (OptionMap{{"Threads", "16"}}));
    farm.Receive(client, GetDefaultEngineMsg::Create());
    EXPECT_EQ(farm.host.Take<DefaultEngineMsg>(client).at(0)->UseCores(), 8u);
}

TEST_F(EngineStore, RemovesDefaultsFromTheEnginesBeforeClientsDoTheSame)
{
    const auto engine = Add("Node", {{p_Priority, "70"}});
    farm->watchers.AddWatch(EngineDefaultChangedEvt::TYPE(), client);
    vector<bool> hadOwnPriority; // when a message was sent
    farm.host.afterFind = [&] { hadOwnPriority.push_back(engine->Has(p_Priority)); };

    const auto late = EngineMsg::Create(*engine); // from a client that has the old default engine
    const auto change = DefaultEngineMsg::Create(CommonEngine::GetDefault());
    change->SetPriority(70);
    farm.Receive(client, change);
    EXPECT_THAT(hadOwnPriority, ElementsAre(false));
    EXPECT_EQ(farm.host.Take<DefaultEngineMsg>(client).at(0)->Priority(), 70);

    farm.Receive(client, late);
    EXPECT_FALSE(engine->Has(p_Priority));
}

TEST_F(EngineStore, InstallingAProductKeepsItsDefaultOptions)
{
    const UID type = InstallProduct(k_EngineOptionRows);
    const auto original = JobFactory::GetProduct(type);
    SendDefaultOptions(type, {{"Threads", "16"}});
    SendDefaultOptions(type, {{"Verbose", "1"}});
    farm.host.Take(client);

    const OptionMap both{{"Threads", "16"}, {"Verbose", "1"}};
    const auto expectDefaults = [&] {
        EXPECT_TRUE(JobFactory::GetProduct(type)->IsDefaultParam("Threads", "16"));
        const auto sent = farm.host.Take(client);
        ASSERT_FALSE(sent.empty());
        EXPECT_EQ(DefaultEngineOptionsMsg::From(sent.back())->m_Options, both);
    };
    JobFactory::InstallProduct(original);
    expectDefaults();

    // A product can also be installed after the file has been read.
    farm.Stop();
    ProductManager::ResetProducts();
    farm.Start();
    JobFactory::InstallProduct(original);
    expectDefaults();
}

TEST_F(EngineStore, AnnouncesOnlyChangedDefaultOptionsButRelaysAll)
{
    const UID type = InstallProduct(k_EngineOptionRows);
    SendDefaultOptions(type, {{"Threads", "16"}});
    farm->watchers.AddWatch(EngineDefaultChangedEvt::TYPE(), client);
    const Client mirror = AddMirror(farm);

    const OptionMap both{{"Threads", "16"}, {"Verbose", "1"}};
    SendDefaultOptions(type, both);
    EXPECT_EQ(farm.host.Take<DefaultEngineOptionsMsg>(client).at(0)->m_Options,
              (OptionMap{{"Verbose", "1"}}));

    BecomeEmptyMirror(farm, TakeRelayed(farm, mirror));
    farm.Restart();
    EXPECT_EQ(farm->defaultEngine.ProductDefaults()[type], both);
}

TEST_F(EngineStore, RelaysTheCurrentDefaultsWhenEventsRunOutOfOrder)
{
    const Client mirror = AddMirror(farm);
    ChangeDefault(p_Priority, "70");

    EngineDefaultChangedEvt overtaken;
    overtaken.current.Set(p_Priority, "60");
    overtaken.Trigger();

    const auto relayed = TakeRelayed(farm, mirror);
    ASSERT_EQ(relayed.size(), 2u);
    EXPECT_EQ(DefaultEngineMsg::From(relayed.back())->Priority(), 70);
}

TEST_F(EngineStore, AFullUpdateContainsTheDefaults)
{
    const UID type = InstallProduct(k_EngineOptionRows);
    SendDefaultOptions(type, {{"Threads", "16"}});
    ChangeDefault(p_Priority, "70");

    const Client mirror = farm.host.AddClient("Mirror", k_MasterClient);
    farm.Receive(mirror, MasterUpdateMsg::Create());
    const auto update = farm.host.Take(mirror);

    const auto settings = std::ranges::find(update, DefaultEngineMsg::TYPE(), &Message::Type);
    ASSERT_NE(settings, update.end());
    EXPECT_EQ(DefaultEngineMsg::From(*settings)->Priority(), 70);
    BecomeEmptyMirror(farm, update);
    EXPECT_EQ(farm->defaultEngine.ProductDefaults()[type], (OptionMap{{"Threads", "16"}}));
}

// Pools

TEST_F(EngineStore, AddsRenamesAndDeletesPoolsUnlessAHandlerRefuses)
{
    const UID kept(true), deleted(true), refused(true);
    Receiver veto;
    ChangePoolEvt::AddHandler(&veto, [&](ChangePoolEvt& e) { e.allow = e.poolID != refused; });
    DeletePoolEvt::AddHandler(&veto, [&](DeletePoolEvt& e) { e.allow = e.poolID != kept; });
    farm->watchers.AddWatch(ChangePoolEvt::TYPE(), client);
    farm->watchers.AddWatch(DeletePoolEvt::TYPE(), client);
    const UID member = Add("Member", {{p_Pools, deleted.ToString() + "," + kept.ToString()}})->ID();

    SendPools({{kept, "Old"}, {deleted, "Deleted"}, {refused, "Refused"}});
    SendPools({{kept, "New"}});
    EXPECT_EQ(farm.host.Take<PoolMsg>(client).size(), 3u);
    for (const UID& pool : {kept, deleted, refused})
        farm.Receive(client, DeletePoolMsg::Create(pool));
    EXPECT_EQ(farm.host.Take<DeletePoolMsg>(client).size(), 1u);

    farm.Restart();
    farm.Receive(client, GetPoolsMsg::Create());
    EXPECT_EQ(farm.host.Take<PoolMsg>(client).at(0)->m_Pools, (map<UID, String>{{kept, "New"}}));
    EXPECT_THAT(farm->engines.Find(member)->GetAllPools(), ElementsAre(kept));
    EXPECT_EQ(farm->pools.Find("New"), kept);
    EXPECT_EQ(farm->pools.Find("new"), UID::Null);
}

TEST_F(EngineStore, RemovesADeletedPoolFromTheDefaultEngineAndFromOwnLists)
{
    const UID deleted(true), kept(true), added(true);
    SendPools({{deleted, "Deleted"}, {kept, "Kept"}, {added, "Added"}});
    ChangeDefault(p_Pools, deleted.ToString() + "," + kept.ToString());
    const UID follower = Add("Follower")->ID();
    const UID single = Add("Single", {{p_Pools, deleted.ToString()}})->ID();
    farm->watchers.AddWatch(EngineDefaultChangedEvt::TYPE(), client);

    farm.Receive(client, DeletePoolMsg::Create(deleted));
    EXPECT_THAT(farm.host.Take<DefaultEngineMsg>(client).at(0)->GetAllPools(), ElementsAre(kept));
    farm.Restart();
    const auto pools = [&](const UID& engine) { return farm->engines.Find(engine)->GetAllPools(); };
    EXPECT_THAT(pools(follower), ElementsAre(kept));
    EXPECT_THAT(pools(single), IsEmpty());

    ChangeDefault(p_Pools, added.ToString());
    EXPECT_THAT(pools(follower), ElementsAre(added));
    EXPECT_THAT(pools(single), IsEmpty());
}

TEST_F(EngineStore, KeepsCopiesOfDamagedPoolAndDefaultFiles)
{
    const UID first("11111111-0000-0000-0000-000000000000");
    SendPools({{first, "First"}, {UID::Full, "Second"}});
    farm.Stop();
    const std::filesystem::path directory = farm.directory.c_str();
    std::string pools = Content(directory / "pools.db");
    pools.pop_back();
    Fill(directory / "pools.db", pools);
    Fill(directory / "DefaultEngine.ini", "not an ini file");

    farm.Start();
    EXPECT_EQ(farm->pools.GetAll(), (map<UID, String>{{first, "First"}}));
    EXPECT_EQ(CommonEngine::GetDefault().Priority(), 50);
    EXPECT_EQ(Content(directory / "invalid/pools.db"), pools);
    EXPECT_EQ(Content(directory / "invalid/DefaultEngine.ini"), "not an ini file");
}

// Mirrors

TEST_F(EngineStore, AMirrorTakesOverWithThePrimarysEnginesAndPools)
{
    const UID early(true), late(true), deleted(true);
    const auto engine = Add("Early", {{p_Pools, "x"}});
    const auto erased = Add("Erased");
    SendPools({{early, "Early"}, {deleted, "Deleted"}});
    const Client mirror = AddMirror(farm);
    SendEnginesToMirror(*farm, mirror);
    SendPoolsToMirror(*farm, mirror);

    Add("Late", {{p_Priority, "1"}});
    engine->PushHistoryElement("Something happened", UID::Null);
    farm->engines.Save(engine, Engines::Change::HistoryOnly);
    ASSERT_TRUE(farm->engines.Erase(erased->ID()));
    farm->pools.Insert(late, "Late");
    farm->pools.Erase(deleted);

    BecomeEmptyMirror(farm, farm.host.Take(mirror));
    farm.Restart();
    EXPECT_THAT(Order(), ElementsAre("Early", "Late"));
    EXPECT_EQ(farm->engines.Find(engine->ID())->History().size(), 1u);
    EXPECT_EQ(farm->pools.GetAll(), (map<UID, String>{{early, "Early"}, {late, "Late"}}));
}

TEST_F(EngineStore, AHistoryElementAddedDuringAJoinIsMirroredOnce)
{
    const auto engine = Add("Engine");
    const Client mirror = farm.host.AddClient("Mirror", k_MasterClient);
    farm->masters.Join(mirror, [&] {
        engine->PushHistoryElement("Something happened", UID::Null);
        farm->engines.Save(engine, Engines::Change::HistoryOnly);
        SendEnginesToMirror(*farm, mirror);
    });

    BecomeEmptyMirror(farm, farm.host.Take(mirror));
    EXPECT_EQ(farm->engines.Find(engine->ID())->History().size(), 1u);
}

TEST_F(EngineStore, OnlyACompleteFullUpdateReplacesAMirrorsData)
{
    const UID oldPool(true), resentPool(true);
    SendPools({{oldPool, "Old"}, {resentPool, "Old name"}});
    Add("Old", {{p_Priority, "1"}});
    const auto resent = Add("Old name");
    const auto receivePart = [&] {
        farm.Restart(Role::Mirror);
        resent->SetName("New name");
        farm.Receive(nullptr, MasterFlushCacheMsg::Create());
        farm.Receive(nullptr, MasterEngineMsg::Create(resent));
        farm.Receive(nullptr, MasterInsertPoolMsg::Create(resentPool, "New name"));
    };

    receivePart();
    for (Store* store : farm->Stores())
        store->AbandonFullUpdate();
    farm.Restart();
    EXPECT_THAT(Order(), ElementsAre("New name", "Old"));
    EXPECT_EQ(farm->pools.GetAll(), (map<UID, String>{{oldPool, "Old"}, {resentPool, "New name"}}));

    receivePart();
    farm.Receive(nullptr, MasterSynchronizedMsg::Create());
    farm.Restart();
    EXPECT_THAT(Order(), ElementsAre("New name"));
    EXPECT_EQ(farm->pools.GetAll(), (map<UID, String>{{resentPool, "New name"}}));
}

}
}
