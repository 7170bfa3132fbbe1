#include <plonix/distributionoptions.h>
#include <plonix/engineevents.h>
#include <plonix/settingevents.h>
#include <plonix/settingmessages.h>
#include <support/application.h>

#include "mirrorstream.h"
#include "settings/settings.h"

namespace test {
namespace {

using testing::IsEmpty;
using testing::IsSupersetOf;
using Sections = vector<std::pair<String, OptionMap>>;

constexpr ParameterRow k_ProductOptionRows[] = {
    {.name = "Retries", .flags = Parameter::Option, .defaultValue = "3"}};

class MasterSettings : public testing::Test {
protected:
    void Set(const String& section, const OptionMap& values)
    {
        const auto message = SetMasterOptionsMsg::Create();
        message->m_Section = section;
        message->m_Values = values;
        farm.Receive(client, message);
    }

    Sections TakeOptions(const Client& receiver)
    {
        Sections sections;
        for (const auto& message : farm.host.Take<SetMasterOptionsMsg>(receiver))
            sections.emplace_back(message->m_Section, message->m_Values);
        return sections;
    }

    Sections Get(const vector<String>& names)
    {
        const auto request = GetMasterOptionsMsg::Create();
        request->m_Names = names;
        farm.Receive(client, request);
        return TakeOptions(client);
    }

    void SetLimits(const map<UID, int>& limits)
    {
        const auto message = SetMasterLimitsMsg::Create();
        message->m_Limits = limits;
        farm.Receive(client, message);
    }

    map<UID, int> GetLimits(const vector<UID>& types = {})
    {
        const auto request = GetMasterLimitsMsg::Create();
        request->m_Types = types;
        farm.Receive(client, request);
        return farm.host.Take<SetMasterLimitsMsg>(client).at(0)->m_Limits;
    }

    map<String, bool> GetRestrictions(const set<String>& names = {})
    {
        const auto request = GetMasterRestrictionsMsg::Create();
        request->m_Names = names;
        farm.Receive(client, request);
        return farm.host.Take<SetMasterRestrictionsMsg>(client).at(0)->m_Restrictions;
    }

    Client AddWatcher(const UID& event)
    {
        const Client watcher = farm.host.AddClient("Watcher");
        farm->watchers.AddWatch(event, watcher);
        return watcher;
    }

    TestFarm farm;
    OptionsFile& options = PlonixApp::GetOptions();
    const Client client = farm.host.AddClient("Client");
};

TEST_F(MasterSettings, TheCachedOptionsFollowEveryKindOfChange)
{
    const std::function<void()> resets[] = {
        [&] { options.SetValue(o_Distribution, "fifo", String("yes")); },
        [&] { options.ClearKey(o_Distribution, "FIFO"); },
        [&] { options.ClearSection(o_Distribution); },
        [&] { options.ClearAll(); },
        [&] { options.CopyData(IniFile()); },
    };
    for (const auto& reset : resets) {
        options.SetValue(o_Distribution, "FIFO", String("no"));
        EXPECT_FALSE(Distribution()->fifo);
        reset();
        EXPECT_TRUE(Distribution()->fifo) << "case " << &reset - resets;
    }
}

TEST_F(MasterSettings, AnswersWithNormalisedValuesAndDefaults)
{
    Set(o_Distribution,
        {{"FIFO", "no"},
         {"GlobalStaggerDelay", "2.50"},
         {"ExceptMirrors", "x"},
         {"StartWorkTimeout", ""}});

    const Sections all = Get({});
    ASSERT_EQ(all.size(), 1u);
    EXPECT_THAT(all[0].second,
                IsSupersetOf(OptionMap{{"FIFO", "0"},
                                       {"GlobalStaggerDelay", "2.5"},
                                       {"GlobalPriorityBoost", "0"},
                                       {"ExceptMirrors", "x"},
                                       {"StartWorkTimeout", "420"},
                                       {"WOLStaggerCount", "0"},
                                       {"UserLimits", ""}}));
    EXPECT_EQ(Get({"lostworktimeout", "Setup", "DelayDistribution", "Distribution"}),
              (Sections{{o_Distribution, {{"LostWorkTimeout", "250"}}}, {o_Distribution, {}}}));
}

TEST_F(MasterSettings, ReplacesAProductsOptionsButKeepsItsSeed)
{
    const String section = InstallProduct(k_ProductOptionRows).ToString();
    Set(section, {{"Retries", "3"}});
    EXPECT_THAT(Get({section}), IsEmpty());

    Set(section, {{"Dropped", "1"}, {"NextSeed", "17"}});
    Set(section, {{"Retries", "5"}});
    const OptionMap expected{{"Retries", "5"}, {"NextSeed", "17"}};
    const String upperCase = String(section).MakeUpper();
    EXPECT_EQ(Get({upperCase}), (Sections{{upperCase, expected}}));
    EXPECT_EQ(Get({}).back().second, expected);
}

TEST_F(MasterSettings, IncludesTheOptionsOfAProductThatWaitsForItsLastJob)
{
    const UID type = InstallProduct(k_ProductOptionRows);
    const auto job = JobFactory::CreateJob(type);
    const OptionMap values{{"Retries", "5"}};
    Set(type.ToString(), values);
    ProductManager::RemoveProduct(type);

    const Client mirror = farm.host.AddClient("Mirror", k_MasterClient);
    farm.Receive(mirror, MasterUpdateMsg::Create());
    for (const Sections& sections : {Get({}), TakeOptions(mirror)})
        EXPECT_THAT(sections, testing::Contains(std::pair(type.ToString(), values)));
}

TEST_F(MasterSettings, AnnouncesWhatItAccepted)
{
    Receiver handler;
    OptionChangedEvt::AddHandler(
        &handler, [](OptionChangedEvt& event) { event.allow = event.name != "PackEngine"; });
    const Client watcher = AddWatcher(OptionChangedEvt::TYPE());
    const Client engine = AddWatcher(EngineDefaultChangedEvt::TYPE());
    const Client mirror = AddMirror(farm);

    Set(o_Distribution, {{"PackEngine", "1"}, {"MaxJobFailures", "3"}, {"OutputFileCleanup", "9"}});
    Set("ViewPresets", {{"A", "old"}, {"B", "b"}});
    Set("ViewPresets", {{"A", "new"}});
    Set(o_PoolExtInfo, {{"Limited", "Limit:2"}, {"Plain", "StaggerMode:1"}});
    Set("", {{"A", "a"}});

    EXPECT_EQ(TakeOptions(watcher),
              (Sections{{o_Distribution, {{"MaxJobFailures", "3"}, {"OutputFileCleanup", "9"}}},
                        {"ViewPresets", {{"A", "old"}, {"B", "b"}}},
                        {"ViewPresets", {{"A", "new"}, {"B", "b"}}},
                        {o_PoolExtInfo, {{"Limited", "Limit:2"}, {"Plain", "StaggerMode:1"}}}}));
    EXPECT_EQ(TakeOptions(engine), (Sections{{o_Distribution, {{"OutputFileCleanup", "9"}}}}));
    EXPECT_EQ(TakeRelayed(farm, mirror).size(), 4u);
    EXPECT_EQ(options.GetSection(o_PoolExtInfo), (OptionMap{{"Limited", "Limit:2"}}));
    EXPECT_FALSE(Distribution()->packEngine);
    EXPECT_EQ(farm->maxJobFailures, 3);
    Set(o_Distribution, {{"maxjobfailures", ""}});
    EXPECT_EQ(farm->maxJobFailures, DistributionOptions().maxJobFailures);
}

TEST_F(MasterSettings, SetupIsNotRelayedAndUnwantedMirrorsAreStopped)
{
    const Client mirror = AddMirror(farm), wanted = AddMirror(farm, "Studio-2");

    Set(o_Setup, {{"WelcomeMessage", "Hello"}});
    EXPECT_EQ(farm.host.Take<MasterInfoMsg>(client).at(0)->m_Message, "Hello");
    EXPECT_THAT(TakeRelayed(farm, mirror), IsEmpty());

    farm.host.Take(wanted);
    Set(o_Distribution, {{"AllowMirrors", "no"}, {"ExceptMirrors", "other,studio"}});
    const auto sent = farm.host.Take(mirror);
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_EQ(sent[0]->Type(), MasterShutdownMsg::TYPE());
    EXPECT_THAT(TakeRelayed(farm, wanted), testing::SizeIs(1));
}

TEST_F(MasterSettings, StoresLimitsAndConvertsOldOnesOnce)
{
    const UID unlimited(true), perPool(true), total(true);
    farm.Receive(client, GetMasterLimitsMsg::Create());
    EXPECT_THAT(farm.host.Take(client), IsEmpty());

    options.SetValue(o_Limit, unlimited.ToString(), -1);
    options.SetValue(o_Limit, total.ToString(), 3);
    PrepareOptions(/*optionsRead=*/true);
    EXPECT_EQ(GetLimits(), (map<UID, int>{{total, 3}}));

    const Client watcher = AddWatcher(TypeLimitChangedEvt::TYPE());
    const map<UID, int> change{{perPool, -1}, {total, 0}};
    SetLimits(change);
    PrepareOptions(/*optionsRead=*/true);
    EXPECT_EQ(farm.host.Take<SetMasterLimitsMsg>(watcher).at(0)->m_Limits, change);
    EXPECT_EQ(GetLimits(), (map<UID, int>{{perPool, -1}}));
    EXPECT_EQ(GetLimits({perPool, total}), change);
}

TEST_F(MasterSettings, ASynchronisedMirrorHasThePrimarysSettingsAndNoOthers)
{
    const String product = InstallProduct(k_ProductOptionRows).ToString();
    const String resetProduct = InstallProduct(k_ProductOptionRows).ToString();
    const String replaced[] = {o_Limit,       "Restrictions", "ViewPresets",
                               o_PoolExtInfo, product,        resetProduct};

    PrepareOptions(/*optionsRead=*/false);
    SetLimits({{UID(true), 1}});
    Set("ViewPresets", {{"Stale", "a"}});
    Set(o_PoolExtInfo, {{"Stale", "Limit:1"}});
    Set(resetProduct, {{"Retries", "4"}});
    Set(o_Distribution, {{"FIFO", "no"}});
    const IniFile mirrors(options);

    options.ClearAll();
    SetLimits({{UID(true), 2}});
    options.SetValue("Restrictions", "Delete Job", String("yes"));
    Set("ViewPresets", {{"Current", "b"}});
    Set(product, {{"Retries", "5"}});
    Set(o_Distribution, {{"GlobalPriorityBoost", "7"}});
    const IniFile primarys(options);

    const Client mirror = farm.host.AddClient("Mirror", k_MasterClient);
    farm.Receive(mirror, MasterUpdateMsg::Create());
    options.CopyData(mirrors);
    BecomeEmptyMirror(farm, farm.host.Take(mirror));

    for (const String& section : replaced)
        EXPECT_EQ(options.GetSection(section), primarys.GetSection(section)) << section;
    EXPECT_TRUE(Distribution()->fifo);
    EXPECT_EQ(Distribution()->globalPriorityBoost, 7);

    // Later messages are changes again.
    farm.Receive(nullptr, SetMasterLimitsMsg::Create());
    EXPECT_EQ(options.GetSection(o_Limit), primarys.GetSection(o_Limit));
}

TEST_F(MasterSettings, AChangeThatCouldNotBeSavedIsWrittenAtTheStop)
{
    options.SetName(UID(true).ToString() + ".ini");
    const Path file = options.Filename();
    file.MakeDir(); // makes the write fail
    Set("ViewPresets", {{"A", "a"}});
    File::Delete(file);

    farm.Stop();
    EXPECT_EQ(IniFile(file).GetSection("ViewPresets"), (OptionMap{{"A", "a"}}));
    options.SetFilename(Path(), File::k_Rewrite);
}

TEST_F(MasterSettings, StoresRestrictionsAndTreatsUnknownOnesAsOn)
{
    PrepareOptions(/*optionsRead=*/true);
    EXPECT_FALSE(options.HasSection("Restrictions"));
    PrepareOptions(/*optionsRead=*/false);
    EXPECT_EQ(GetRestrictions().size(), 7u);

    const Client watcher = AddWatcher(RestrictionChangedEvt::TYPE());
    const auto change = SetMasterRestrictionsMsg::Create();
    change->m_Restrictions = {{"Delete Job", false}};
    farm.Receive(client, change);

    EXPECT_EQ(options.GetSection("Restrictions")["Delete Job"], "no");
    EXPECT_EQ(farm.host.Take<SetMasterRestrictionsMsg>(watcher).at(0)->m_Restrictions,
              change->m_Restrictions);
    EXPECT_EQ(GetRestrictions({"Delete Job", "Submit Job"}),
              (map<String, bool>{{"Delete Job", false}, {"Submit Job", true}}));
}

TEST_F(MasterSettings, SavesTranslationsAndPassesOnThoseOfClients)
{
    LoadTranslations();
    const auto message = PathTranslationsMsg::Create();
    message->m_Translations = {{{0, "R:"}, {1, "/render"}}};

    farm.Receive(nullptr, message);
    EXPECT_THAT(farm.host.Take(client), IsEmpty());
    farm.Receive(client, message);
    EXPECT_EQ(farm.host.Take<PathTranslationsMsg>(client).size(), 1u);

    Path::RemoveAllTranslations();
    LoadTranslations();
    EXPECT_EQ(MakePathTranslationsMsg()->m_Translations, message->m_Translations);
    Path::RemoveAllTranslations();
}

TEST_F(MasterSettings, TranslationsThatCouldNotBeSavedAreWrittenLater)
{
    LoadTranslations();
    const Path file = File::GetAltPaths().front() / "Translations.ini";
    File::Delete(file);
    file.MakeDir(); // makes the write fail
    const auto message = PathTranslationsMsg::Create();
    message->m_Translations = {{{0, "S:"}, {1, "/shots"}}};
    farm.Receive(client, message);
    File::Delete(file);

    SaveUnwrittenTranslations();
    EXPECT_EQ(IniFile(file).GetSection("0"), (OptionMap{{"0", "S:"}, {"1", "/shots"}}));
    Path::RemoveAllTranslations();
}

TEST_F(MasterSettings, AnnouncesTheMergedStartupSettings)
{
    const auto message = MasterDefaultStartupMsg::Create();
    message->m_Startup = {{4, 1}, {6, 1}, {99, 1}};
    farm.Receive(client, message);

    EXPECT_EQ(options.GetSection("DefaultStartup")["Vivizu"], "1");
    EXPECT_EQ(farm.host.Take<MasterDefaultStartupMsg>(client).at(0)->m_Startup,
              (map<int, int>{{0, 1}, {1, 1}, {2, 0}, {3, 0}, {4, 1}, {5, 0}}));
}

}
}
