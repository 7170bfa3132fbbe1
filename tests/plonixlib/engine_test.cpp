#include <gmock/gmock.h>
#include <plonix/engine.h>

#include "support/print.h"

using namespace plonix;
using namespace testing;

namespace {

class EngineTest : public Test {
protected:
    EngineTest() { m_Engine.SetID(UID(true)); }
    ~EngineTest() override { PlonixObject::Erase(k_DefaultEngineID); }

    static void SetDefaults(const OptionMap& values)
    {
        CommonEngine defaults;
        defaults.Load(OptionsToString(values));
        CommonEngine::ApplyDefault(defaults);
    }

    /// A local time on a Monday, as UTC.
    static Time Monday(int hour, int minute)
    {
        return Time(2024, 1, 1, hour, minute, 30, 0).ConvertToUTC();
    }

    Engine m_Engine;
    const UID m_A{true};
    const UID m_B{true};
    const UID m_C{true};
};

}

TEST_F(EngineTest, InheritsSettingsButNoFactsFromTheDefaultEngine)
{
    SetDefaults(
        {{"Priority", "50"}, {"name", "template"}, {"MAC", "001122334455"}, {"ReadyGPUs", ""}});
    SetDefaults({{"Enabled", "yes"}});

    const CommonEngine defaults = CommonEngine::GetDefault();
    EXPECT_EQ(defaults.ID(), k_DefaultEngineID);
    EXPECT_FALSE(defaults.Parent());
    EXPECT_THAT(defaults.GetValues().ToMap(), ElementsAre(Key("Enabled"), Key("Priority")));

    m_Engine.SetName("node");
    m_Engine.SetPriority(50);
    EXPECT_TRUE(m_Engine.IsDefault());
    EXPECT_EQ(m_Engine.Priority(), 50);
    EXPECT_TRUE(m_Engine.Enabled());

    m_Engine.SetPriority(-3);
    EXPECT_FALSE(m_Engine.IsDefault());
    EXPECT_EQ(m_Engine.Priority(), -3);

    m_Engine.SetToDefault();
    EXPECT_EQ(m_Engine.Priority(), 50);
    EXPECT_EQ(m_Engine.Name(), "node");
}

TEST_F(EngineTest, ConformsToANewDefault)
{
    m_Engine.SetPriority(70);
    m_Engine.SetEnabled(false);
    m_Engine.SetNote("");
    SetDefaults({{"Priority", "70"}});

    EXPECT_TRUE(m_Engine.ConformDefaults());
    EXPECT_THAT(m_Engine.GetValues().ToMap(), ElementsAre(Pair("Enabled", "no")));
    EXPECT_FALSE(m_Engine.ConformDefaults());
}

TEST_F(EngineTest, CopiesSettingsAndFactsSeparately)
{
    SetDefaults({{"Priority", "50"}});
    m_Engine.SetPriority(60);
    m_Engine.SetHostname("old");
    Engine other;
    other.SetUseCores(4);
    other.SetStatus(Engine::k_Online);

    Engine settings = m_Engine;
    settings.CopyCommon(other);
    EXPECT_EQ(settings.Priority(), 50);
    EXPECT_EQ(settings.UseCores(), 4U);
    EXPECT_EQ(settings.Hostname(), "old");
    EXPECT_FALSE(settings.Online());

    m_Engine.UpdateInstance(other);
    EXPECT_EQ(m_Engine.Priority(), 60);
    EXPECT_EQ(m_Engine.UseCores(), 0U);
    EXPECT_EQ(m_Engine.Hostname(), "");
    EXPECT_TRUE(m_Engine.Online());
}

TEST_F(EngineTest, RestrictsOnlyInsideThePeriod)
{
    const struct {
        const char* period;
        int hour;
        int minute;
        bool restricted;
    } cases[] = {
        {"9:00-17:00", 9, 0, false},  {"9:00-17:00", 9, 1, true},   {"9:00-17:00", 16, 59, true},
        {"9:00-17:00", 17, 0, false}, {"22:00-6:00", 23, 0, true},  {"22:00-6:00", 5, 59, true},
        {"22:00-6:00", 6, 0, false},  {"22:00-6:00", 22, 0, false}, {"0:00-6:00", 3, 0, true},
        {"0-6:00", 3, 0, false},      {"3:00-3:00", 4, 0, false},   {"", 3, 0, false},
    };
    m_Engine.Restrict(true);
    m_Engine.RestrictDays(0x02);
    for (const auto& [period, hour, minute, restricted] : cases) {
        m_Engine.Set(p_RestrictedTimes, period);
        EXPECT_EQ(m_Engine.IsRestricted(Monday(hour, minute)), restricted)
            << period << " at " << hour << ':' << minute;
    }
}

TEST_F(EngineTest, StoresRestrictedDaysAndTimesReadably)
{
    m_Engine.RestrictDays(0x41);
    EXPECT_EQ(m_Engine.Get(p_RestrictedDays), "sunday,saturday");
    m_Engine.Set(p_RestrictedDays, "Monday , FRIDAY,holiday");
    EXPECT_EQ(m_Engine.RestrictedDays(), 0x22);

    m_Engine.RestrictTimes(Time(0, 22, 0, 0, 0), Time(1, 6, 5, 0, 0));
    EXPECT_EQ(m_Engine.Get(p_RestrictedTimes), "22:00-6:05");
    m_Engine.RestrictTimes(Time(), Time(0, 6, 0, 0, 0));
    EXPECT_EQ(m_Engine.Get(p_RestrictedTimes), "");
}

TEST_F(EngineTest, OffersCoresByStateAndTime)
{
    const Time noon = Monday(12, 0);
    SetDefaults(
        {{"Enabled", "yes"}, {"RestrictedDays", "monday"}, {"RestrictedTimes", "9:00-17:00"}});
    m_Engine.SetMaxCores(16);
    EXPECT_EQ(m_Engine.UseCPUsAtTime(noon), 0U) << "offline";
    m_Engine.SetStatus(Engine::k_Online);
    EXPECT_EQ(m_Engine.UseCPUsAtTime(noon), 16U);
    m_Engine.SetUseCores(8);
    EXPECT_EQ(m_Engine.UseCPUsAtTime(noon), 8U);
    m_Engine.Restrict(true);
    EXPECT_EQ(m_Engine.UseCPUsAtTime(noon), 0U) << "restricted to no cores";
    m_Engine.RestrictCores(2);
    EXPECT_EQ(m_Engine.UseCPUsAtTime(noon), 2U);
    EXPECT_EQ(m_Engine.UseCPUsAtTime(noon + Time(1, 0, 0, 0, 0)), 8U) << "Tuesday";
    m_Engine.SetEnabled(false);
    EXPECT_EQ(m_Engine.UseCPUsAtTime(noon), 0U);
}

TEST_F(EngineTest, RemovesAPoolFromAnyPosition)
{
    for (const UID& pool : {m_A, m_B, m_C}) {
        vector<UID> pools = {m_A, m_B, m_C};
        m_Engine.SetPools(pools);
        EXPECT_TRUE(m_Engine.RemovePool(pool));
        EXPECT_FALSE(m_Engine.RemovePool(pool));
        std::erase(pools, pool);
        EXPECT_EQ(m_Engine.Get(p_Pools), pools[0].ToString() + ',' + pools[1].ToString());
    }

    SetDefaults({{"Pools", m_A.ToString()}});
    m_Engine.SetToDefault();
    EXPECT_FALSE(m_Engine.RemovePool(m_A));
    EXPECT_FALSE(m_Engine.Has(p_Pools)) << "it would no longer follow the default engine";
    m_Engine.SetPools({m_B});
    EXPECT_TRUE(m_Engine.RemovePool(m_B));
    EXPECT_THAT(m_Engine.GetAllPools(), IsEmpty()) << "it would join the pools of others";
}

TEST_F(EngineTest, RanksPools)
{
    m_Engine.SetPools({m_A, m_B});

    EXPECT_TRUE(m_Engine.CanWorkOnPool(m_B));
    EXPECT_TRUE(m_Engine.CanWorkOnPool(UID::Null));
    EXPECT_TRUE(m_Engine.CanWorkOnPool(m_Engine.ID()));
    EXPECT_FALSE(m_Engine.CanWorkOnPool(m_C));

    const UID ascending[] = {m_C, m_A, m_B, m_Engine.ID()};
    for (int a = 0; a < 4; ++a) {
        for (int b = 0; b < 4; ++b)
            EXPECT_EQ(m_Engine.ComparePools(ascending[a], ascending[b]), (a > b) - (a < b))
                << a << b;
    }
    EXPECT_EQ(m_Engine.ComparePools(m_C, UID::Full), 0);
}

TEST_F(EngineTest, RefusesDisabledProductsHoweverTheirIDIsSpelt)
{
    EXPECT_TRUE(m_Engine.CanWorkOnType(m_A));
    m_Engine.DisableProducts({m_A, UID::Full});
    m_Engine.Set(p_DisableProducts, m_Engine.Get(p_DisableProducts).MakeUpper());

    EXPECT_THAT(m_Engine.DisabledProducts(), ElementsAre(m_A, UID::Full));
    EXPECT_FALSE(m_Engine.CanWorkOnType(UID::Full));
    EXPECT_TRUE(m_Engine.CanWorkOnType(m_B));
}

TEST_F(EngineTest, DerivesGPUsFromItsSetting)
{
    const std::pair<const char*, vector<String>> cases[] = {
        {"", {"0"}}, {"0", {"0"}}, {"3", {"0", "1", "2"}}, {"=2", {"2"}}, {"2,0", {"2", "0"}}};
    for (const auto& [setting, devices] : cases) {
        m_Engine.Set(p_UseGPUs, setting);
        EXPECT_EQ(m_Engine.ReadyGPUs(), devices) << setting;
    }
    m_Engine.Set(p_UseGPUs, "99999999999");
    EXPECT_THAT(m_Engine.ReadyGPUs(), SizeIs(1024));
}

TEST_F(EngineTest, NeverOffersABusyGPU)
{
    for (const char* setting : {"12", "2,0"}) {
        Engine engine;
        engine.Set(p_UseGPUs, setting);
        const vector<String> all = engine.ReadyGPUs();

        for (size_t left = all.size(); left > 0; --left) {
            engine.ConsumeGPUs({all[left - 1]});
            EXPECT_THAT(engine.ReadyGPUs(), ElementsAreArray(all.data(), left - 1));
        }
        engine.ReleaseGPUs("2");
        engine.ReleaseGPUs(StringsToString(all));
        EXPECT_THAT(engine.ReadyGPUs(), UnorderedElementsAreArray(all));
    }
}

TEST_F(EngineTest, FormatsItsFacts)
{
    for (const auto& [megabytes, text] :
         {std::pair(1023, "1023 MB"), {2047, "1.99 GB"}, {16384, "16.00 GB"}}) {
        m_Engine.SetRAM(megabytes);
        EXPECT_EQ(m_Engine.Memory(), text);
    }

    m_Engine.Set(p_MAC, "001A2b3C4D5EFF");
    EXPECT_EQ(m_Engine.MACAddressString('-', /*upperCase=*/false), "00-1a-2b-3c-4d-5e");
    EXPECT_EQ(m_Engine.MACAddressString(0, /*upperCase=*/true), "001A2B3C4D5E");
    m_Engine.Set(p_MAC, "001A2B3C4D5");
    EXPECT_EQ(m_Engine.MACAddressString('-', /*upperCase=*/false), "");

    m_Engine.SetInfoPeer(IPPeer("10.1.2.3:80"));
    EXPECT_EQ(m_Engine.InfoPeer().PeerAsString(), "10.1.2.3:80");
    m_Engine.SetInfoPeer(IPPeer());
    EXPECT_FALSE(m_Engine.InfoPeer().IsValidAddress());
}

TEST(EngineHistory, KeepsTheNewestElements)
{
    EngineHistory history;
    for (const char* text : {"1", "2", "3", "4", "5"})
        history.Push({Time(), UID(), text}, 500);
    const auto says = [](const char* text) { return Field(&EngineHistoryElement::text, text); };

    history.Push({Time(), UID(), "6"}, 3);
    EXPECT_THAT(history, ElementsAre(says("4"), says("5"), says("6")));
    history.Push({Time(), UID(), "7"}, 0);
    EXPECT_THAT(history, ElementsAre(says("7")));
}
