#include <plonix/enginemessages.h>
#include <plonix/infomessages.h>
#include <plonix/machinemessages.h>
#include <plonix/workmessages.h>
#include <plonixlib/testjobs.h>
#include <support/files.h>
#include <zelk/platform.h>
#include <zelk/process.h>

#include "report.h"
#include "servicetables.h"
#include "testrequest.h"

namespace {

using namespace test;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

constexpr ParameterRow k_RendererOptions[] = {
    {.name = "Threads", .type = Parameter::Int, .flags = Parameter::Option, .defaultValue = "4"},
    {.name = "Path", .flags = Parameter::Option},
    {.name = "Quality",
     .type = Parameter::Choice,
     .flags = Parameter::Option,
     .choices = {{"1", "Draft"}, {"2", "Final"}}},
    {.name = "Token", .type = Parameter::Password, .flags = Parameter::Option}};

class EngineCommands : public testing::Test {
protected:
    EngineCommands()
    {
        SetDefaults({{"Enabled", "yes"}, {"ForceCores", "-1"}, {"Priority", "50"}});
    }
    ~EngineCommands() override { PlonixObject::Erase(k_DefaultEngineID); }

    static void SetDefaults(const OptionMap& values)
    {
        PlonixObject::Insert(PlonixObject({k_DefaultEngineID, UID::Null, Values(values)}));
    }

    static Effects Do(const Words& words, const SelectedEngines& engines)
    {
        EngineRequest request = Parsed(words);
        EXPECT_FALSE(ResolveProduct(request));
        return CarryOut(request, engines);
    }

    /// Throws unless the message exists and has this class.
    template <class Msg>
    static std::shared_ptr<Msg> Sent(const Effects& effects, size_t index = 0)
    {
        if (effects.messages.at(index)->Type() != Msg::TYPE())
            throw std::runtime_error(effects.messages[index]->TypeName());
        return Msg::From(effects.messages[index]);
    }

    static OptionMap ValuesSent(const Effects& effects)
    {
        return Sent<EngineMsg>(effects)->GetValues().ToMap();
    }

    const UID m_Product = InstallProduct(k_RendererOptions, "Renderer");
    const String m_ProductID = m_Product.ToString();
    const String m_OtherID = UID(/*generate=*/true).ToString();
};

TEST_F(EngineCommands, ASettingChangesNothingElse)
{
    const KnownEngine engine =
        Node("a", {{"Note", "old"}, {"UseCores", "2"}, {"Pools", m_OtherID}});
    const std::tuple<Words, const char*, String> k_Cases[] = {
        {{"Disable"}, "Enabled", "no"},
        {{"SetProcs", "99"}, "UseCores", "8"},
        {{"SetProcs", "0"}, "UseCores", "0"},
        {{"SleepOnIdle", "15"}, "IdleSleepTime", "15"},
        {{"SetNote", ""}, "Note", ""},
        {{"DisableProduct", m_ProductID.c_str()}, "DisableProducts", m_ProductID},
        {{"Set", "{Priority:7}"}, "Priority", "7"},
    };
    for (const auto& [words, name, value] : k_Cases) {
        SCOPED_TRACE(testing::PrintToString(words));
        OptionMap expected = engine.record.GetValues().ToMap();
        expected[name] = value;
        const Effects effects = Do(words, {engine});
        EXPECT_EQ(effects.messages.size(), 1u);
        EXPECT_EQ(ValuesSent(effects), expected);
        EXPECT_EQ(Sent<EngineMsg>(effects)->ID(), engine.record.ID());
    }
}

TEST_F(EngineCommands, ProductSwitchesStartFromTheInheritedList)
{
    const char* product = m_ProductID.c_str();
    SetDefaults({{"DisableProducts", m_OtherID}});
    EXPECT_EQ(ValuesSent(Do({"DisableProduct", product}, {Node("a")}))["DisableProducts"],
              m_OtherID + "," + m_ProductID);
    EXPECT_TRUE(Do({"EnableProduct", product}, {Node("a")}).messages.empty());

    SetDefaults({{"DisableProducts", m_ProductID + "," + m_OtherID + "," + m_ProductID}});
    EXPECT_EQ(ValuesSent(Do({"EnableProduct", product}, {Node("a")}))["DisableProducts"],
              m_OtherID);
    EXPECT_TRUE(Do({"DisableProduct", product}, {Node("a")}).messages.empty());

    SetDefaults({{"DisableProducts", m_ProductID}});
    EXPECT_TRUE(
        Sent<EngineMsg>(Do({"EnableProduct", product}, {Node("a")}))->CanWorkOnType(m_Product));
}

TEST_F(EngineCommands, ProductOptionKeepsTheOthersAndDropsADefault)
{
    KnownEngine engine = Node("a");
    engine.options[m_Product] = {{"Threads", "2"}, {"Path", "/opt"}};
    const auto set = [&](const char* name, const char* value) {
        return Do({"ProductOption", m_ProductID.c_str(), name, value}, {engine});
    };

    EXPECT_EQ(Sent<EngineOptionsMsg>(set("threads", "6"))->m_Options,
              (OptionMap{{"Threads", "6"}, {"Path", "/opt"}}));
    EXPECT_EQ(Sent<EngineOptionsMsg>(set("Threads", "4"))->m_Options,
              (OptionMap{{"Path", "/opt"}}));
    EXPECT_EQ(Sent<EngineOptionsMsg>(set("Quality", "final"))->m_Options.at("Quality"), "2");
    EXPECT_EQ(set("Path", "/x").output, "Product Option 'Path' new value: /x\n");
    EXPECT_EQ(set("Token", "s3cret").output, "Product Option 'Token' new value: **********\n");
    EXPECT_THAT(set("Thread", "6").output, HasSubstr("Warning: 'Thread' is not"));
}

TEST_F(EngineCommands, SetSendsAProductsOptionsOnceForAllEngines)
{
    const String object = "{Priority=7," + m_ProductID + R"(="{Threads=2,Path=/opt}"})";
    const SelectedEngines engines = {Node("a"), Node("b")};

    const auto options = Sent<EngineOptionsMsg>(Do({"Set", object.c_str()}, engines), 2);
    EXPECT_EQ(options->m_Engines, (set<UID>{engines[0].record.ID(), engines[1].record.ID()}));
    EXPECT_EQ(options->m_Options, (OptionMap{{"Threads", "2"}, {"Path", "/opt"}}));

    const Effects defaults = Do({"Set", "default", object.c_str()}, {});
    EXPECT_EQ(Sent<DefaultEngineMsg>(defaults)->GetValues().ToMap(),
              (OptionMap{{"Priority", "7"}}));
    EXPECT_EQ(Sent<DefaultEngineOptionsMsg>(defaults, 1)->m_Options, options->m_Options);
}

TEST_F(EngineCommands, SetAcceptsTheNamesOfPoolsAndProducts)
{
    const UID night(/*generate=*/true);
    const map<UID, String> pools = {{night, "Night, late"}, {UID::Full, "Lighting"}};
    const String full = UID::Full.ToString();
    // The other tests have installed products with the name "Renderer".
    const String productName = "Renderer " + m_ProductID;
    const UID product = InstallProduct({}, productName);
    const std::tuple<String, const char*, String> k_Cases[] = {
        {"{Pools=lighting}", p_Pools, full},
        {"{Pools={" + full + "}}", p_Pools, full},
        {"{Pools=\"" + m_OtherID + ", Lighting,Night\\, late\"}", p_Pools,
         m_OtherID + "," + full + "," + night.ToString()},
        {"{Pools=}", p_Pools, ""},
        {"{Pools=none}", p_Pools, ""},
        {"{DisableProducts=" + productName + "}", p_DisableProducts, product.ToString()},
        {"{DisableProducts=" + m_OtherID + "}", p_DisableProducts, m_OtherID},
    };
    for (const auto& [object, name, value] : k_Cases) {
        for (const Words& words :
             {Words{"Set", object.c_str()}, {"Set", "Default", object.c_str()}}) {
            EngineRequest request = Parsed(words);
            EXPECT_FALSE(ResolveLists(request, pools)) << object;
            EXPECT_EQ(request.values.Get(name), value) << object;
        }
    }

    EngineRequest request = Parsed({"Set", "{Pools=\"Lighting,Lihgting\"}"});
    const auto refusal = ResolveLists(request, pools);
    ASSERT_TRUE(refusal);
    EXPECT_EQ(refusal->output, "Error: There is no Pool 'Lihgting'\n");
    EXPECT_EQ(refusal->exitCode, k_ExitFailure);
}

TEST_F(EngineCommands, SetWithARecordKeepsThePasswordsOfEachEngine)
{
    const String record =
        R"({"ID":"x","Name":"source","Priority":"7",")" + m_ProductID + R"(":{"Path":"/opt"}})";
    KnownEngine engine = Node("a");
    engine.options[m_Product] = {{"Path", "/old"}, {"Threads", "2"}, {"Token", "sesame"}};

    const Effects effects = Do({"Set", record.c_str()}, {engine, Node("b")});
    EXPECT_EQ(Sent<EngineMsg>(effects)->Name(), "a");
    EXPECT_EQ(Sent<EngineMsg>(effects)->Priority(), 7);
    EXPECT_EQ(Sent<EngineOptionsMsg>(effects, 1)->m_Options,
              (OptionMap{{"Path", "/opt"}, {"Token", "sesame"}}));
    EXPECT_EQ(Sent<EngineOptionsMsg>(effects, 3)->m_Options, (OptionMap{{"Path", "/opt"}}));
}

TEST_F(EngineCommands, CopyFileReplacesTheSettingsButNotTheMachine)
{
    const Path file =
        NewFile(std::string("[Engine]\nID=" + m_OtherID + "\nParent=" + m_OtherID
                            + "\nName=source\nMaxCores=64\nMAC=001122334455\nPriority=9\nRack=7\n["
                            + m_ProductID + "]\nThreads=4\nPath=/opt\n"));
    const SelectedEngines engines = {Node("a"), Node("b", {{"Note", "old"}, {"Enabled", "no"}})};

    const Effects effects = Do({"CopyFile", file.c_str()}, engines);
    const auto second = Sent<EngineMsg>(effects, 2);
    EXPECT_EQ(second->ID(), engines[1].record.ID());
    EXPECT_EQ(second->Parent(), k_DefaultEngineID);
    EXPECT_EQ(second->GetValues().ToMap(),
              Node("b", {{"Priority", "9"}, {"Rack", "7"}}).record.GetValues().ToMap());
    EXPECT_EQ(Sent<EngineOptionsMsg>(effects, 3)->m_Options, (OptionMap{{"Path", "/opt"}}));
}

TEST_F(EngineCommands, MachineCommandsAddressExactlyTheSelectedEngines)
{
    const SelectedEngines engines = {Node("a"), Node("b")};
    for (const auto& [word, action] : {std::pair{"Sleep", 0}, {"Reboot", 1}, {"Shutdown", 2}}) {
        const auto message = Sent<MachineMsg>(Do({word}, engines), 1);
        EXPECT_EQ(message->m_Action, action) << word;
        EXPECT_EQ(message->m_Target, engines[1].record.ID()) << word;
    }

    const Effects stop = Do({"Stop"}, engines);
    EXPECT_EQ(stop.messages.size(), 1u);
    EXPECT_EQ(Sent<StopPlonixOnNodeMsg>(stop)->m_Machines.size(), 2u);
}

TEST_F(EngineCommands, RunStartsTheInterpreterOfAScript)
{
    const Path output = NewFile("");
    const std::string script = R"(
exec >$OUTPUT
printf '%s\n' "it's \"a\" \\" $(echo b) "$#"
#)" + std::string(200'000, ' ')
        + R"(
printf 'end\134')";
    for (const char* interpreter : {"/bin/sh", " /usr/bin/env -S sh -u\r"}) {
        const Path file = NewFile("#!" + std::string(interpreter)
                                  + std::string(String(script).Replace("$OUTPUT", output)));
        const Effects effects = Do({"Run", file.c_str()}, {Node("a")});
        Process(Sent<ExecuteCommandMsg>(effects)->m_Command, 0).WaitFor();
        EXPECT_EQ(Content(output.c_str()), "it's \"a\" \\\nb\n0\nend\\") << interpreter;
    }
}

TEST_F(EngineCommands, WakeOnLanSaysWhetherItHasSentAnything)
{
    const KnownEngine engine = Node("a", {{"Status", "0"}});
    Platform::TempEnvMap environment;
    for (const auto& [command, output] :
         {std::pair("true", "Sent WOL packet to engine: a\n"),
          std::pair("/missing/program", "Could not send a WOL packet to engine: a\n")}) {
        environment.Set("PLONIX_WAKE_COMMAND", command);
        EXPECT_EQ(Do({"WakeOnLan"}, {engine}).output, output);
    }
}

TEST_F(EngineCommands, DisableStopsWorkOnlyWhenAsked)
{
    KnownEngine engine = Node("a");
    engine.work[UID(m_OtherID)] = "Frame 1";
    EXPECT_EQ(Do({"Disable"}, {engine}).messages.size(), 1u);

    const Effects effects = Do({"Disable", "yes"}, {engine});
    EXPECT_EQ(Sent<StopWorkMsg>(effects, 1)->m_ID, UID(m_OtherID));
    EXPECT_EQ(Sent<StopWorkMsg>(effects, 1)->m_Status, JobStatus::UserAborted);
    EXPECT_EQ(effects.output, "    Stopping Work  {" + m_OtherID + "}  Frame 1\n");
}

TEST_F(EngineCommands, ReportDescribesEachState)
{
    const Time now(2026, 3, 1, 12, 0, 0, 0);
    const std::pair<OptionMap, String> k_Cases[] = {
        {{},
         "\n\nStatus:       Enabled\nUptime:       3 days\nCPUs:         8 of 8\nPriority:     "
         "50\n"},
        {{{"Enabled", "no"}},
         "Status:       Disabled\nUptime:       3 days\nCPUs:         0 of 8\n"},
        {{{"Status", "-1"}}, "Status:       Asleep\nUptime:       \n"},
        {{{"Status", "0"}}, "History Log:  Unavailable\nInfo Server:  Unavailable\n"},
        {{{"Status", "5"}}, "Status:       Unknown\n"},
        {{{"RAM", "16384"}}, "Memory:       16.00 GB (16384 MB)\n"},
        {{{"MAC", "00AA22334455"}}, "MAC Address:  00-aa-22-33-44-55\n"},
        {{{"IdleSleepTime", "5"}}, "Power Saving: Sleep after 5 minutes, Wake never\n\n"},
        {{{"MinSleepTime", "9"}}, "Power Saving: Sleep never, Wake after 9 minutes\n"},
        {{}, "Force cores:  Use the Job CPU setting\nRestrictions: None\n"},
        {{{"ForceCores", "0"}}, "Force cores:  Always 1 per engine\n"},
        {{{"ForceCores", "8"}}, "Always use 8 cores for work on this engine\n"},
        {{{"Restricted", "yes"}}, "0 cores available: No Days -- Start Never, End Never\n"},
        {{{"Restricted", "yes"},
          {"RestrictedCores", "4"},
          {"RestrictedDays", "friday,monday"},
          {"RestrictedTimes", "0:00-17:30"}},
         "Restrictions: 4 cores available: Monday, Friday -- Start 0:00, End 17:30\n"},
        {{}, "\n    " + m_ProductID + ": Renderer\n"},
        {{{"DisableProducts", m_OtherID}},
         "\n    DISABLED: " + m_OtherID + ": UNKNOWN PRODUCT\nPools:\n"},
        {{{"Pools", m_OtherID}},
         "Pools:\n    " + m_OtherID + "\nEvent Commands:\n    WorkAssignedEvt: \n"},
        {{{"FinishedJobEvt", "100%s"}}, "\n    FinishedJobEvt: 100%s\n\n"},
    };
    for (const auto& [values, expected] : k_Cases) {
        Engine engine = Node("a", values).record;
        engine.SetStartTime(now - 80h);
        EXPECT_THAT(EngineReport(engine, now).c_str(), HasSubstr(expected.c_str()));
    }

    const Engine disabled = Node("a", {{"DisableProducts", m_ProductID}}).record;
    EXPECT_THAT(EngineReport(disabled, now).c_str(), Not(HasSubstr(m_ProductID.c_str())));
}

TEST_F(EngineCommands, RawListsOnlyTheEnginesOwnValues)
{
    const KnownEngine engine = Node("a", {{"Password", "s3cret"}});
    EXPECT_EQ(Do({"List", "-Raw", "Priority", "name"}, {engine}).output,
              "Priority = \nname = a\n\n");
    EXPECT_EQ(Do({"List", "-Raw"}, {engine}).output,
              "ID = " + engine.record.ID().ToString() + "\nMaxCores = 8\nName = a\nParent = "
                  + k_DefaultEngineID.ToString() + "\nPassword = **********\nStatus = 1\n\n");
    EXPECT_THAT(Do({"List", "-Raw", "name", "Nose", "-Common"}, {engine}).output.c_str(),
                HasSubstr("\nMaxCores = 8\nMinSleepTime = \nname = a\nNose = \nNote = \n"));
    EXPECT_EQ(Do({"List", "-Raw", "-JSON"}, {}).output, "[]\n");
}

class EngineServiceTables : public testing::Test {
protected:
    EngineServiceTables() { m_Tables.Receive(*Record("first")); }

    std::shared_ptr<EngineMsg> Record(const String& note) const
    {
        const auto message = EngineMsg::Create(m_Engine);
        message->SetNote(note);
        return message;
    }

    KnownEngine Known() const { return m_Tables.Engines().Select({}).at(0); }

    const Engine m_Engine = Node("a").record;
    ServiceTables m_Tables;
};

TEST_F(EngineServiceTables, TheEchoOfOneChangeDoesNotUndoTheNext)
{
    ASSERT_TRUE(m_Tables.ApplyOwnChanges({Record("one")}));
    ASSERT_TRUE(m_Tables.ApplyOwnChanges({Record("two")}));

    m_Tables.Receive(*Record("one"));
    m_Tables.Receive(*StartEngineInfoMsg::Create());
    m_Tables.Receive(*Record("one"));
    EXPECT_EQ(Known().record.Note(), "two");

    m_Tables.Receive(*StartEngineInfoMsg::Create());
    m_Tables.Receive(*Record("from someone else"));
    EXPECT_EQ(Known().record.Note(), "from someone else");
}

TEST_F(EngineServiceTables, FollowsWorkAndRemovals)
{
    const auto start = StartedWorkMsg::Create(NewJob());
    start->m_EngineID = m_Engine.ID();
    m_Tables.Receive(*start);
    m_Tables.Receive(*Record("updated"));
    m_Tables.Receive(*FinishedWorkMsg::Create(UID(/*generate=*/true), JobStatus::Complete));
    EXPECT_THAT(Known().work, ElementsAre(testing::Key(start->m_Job->ID())));

    m_Tables.Receive(*FinishedWorkMsg::Create(start->m_Job->ID(), JobStatus::Complete));
    EXPECT_TRUE(Known().work.empty());

    m_Tables.Receive(*RemoveEngineMsg::Create(m_Engine.ID()));
    m_Tables.Receive(*start);
    EXPECT_TRUE(m_Tables.Engines().Select({}).empty());
}

}
