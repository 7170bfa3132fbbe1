#include "testfarm.h"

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
