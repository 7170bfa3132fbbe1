#include <zelk/platform.h>

#include "handover.h"
#include "testrequest.h"

namespace {

using namespace test;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

constexpr const char* k_SomeID = "0c9b1f0e-51f7-4a0b-9d55-6c1d3e0f7a11";

TEST(EngineCommandLine, SeparatesTheParameterFromTheTargets)
{
    const struct {
        Words words;
        String parameter;
        String names;
        bool needsWork = false;
    } k_Cases[] = {
        {{"lIST", "port", "b", "a"}, "", "a,b,port"},
        {{"List", "a", "-JSON", "b"}, "", "a"},
        {{"List", "-JSON", "a", "b"}, "", "a,b"},
        {{"List", "-JSON", "a", "-regex", "b"}, "", ""},
        {{"Work", "a"}, "", "a", true},
        {{"Disable", "a"}, "0", "a"},
        {{"Disable", "ON", "a"}, "ON", "a", true},
        {{"Disable", "no", "a"}, "no", "a"},
        {{"Disable", "2"}, "0", "2"},
        {{"SetProcs", "04", "a"}, "4", "a"},
        {{"SetProcs", "+4", "a"}, "4", "a"},
        {{"SetProcs", " 4.0", "a"}, "4", "a"},
        {{"SetProcs", "All", "a"}, "0", "a"},
        {{"SleepOnIdle", "15min", "a"}, "15", "a"},
        {{"SleepOnIdle", "never", "a"}, "0", "a"},
        {{"SetNote", "", "a"}, "", "a"},
        {{"SetNote", "-done", "a"}, "-done", "a"},
        {{"ProductOption", "P", "N", "V", "a"}, "P", "a"},
        {{"ProductOption", "P", "N", "-D", "a", "-master", "b", "c"}, "P", "a"},
        {{"Set", "{A=1}", "a"}, "", "a"},
        {{"Set", "DEFAULT", "{A=1}", "a"}, "", "a"},
        {{"Run", "/", "a"}, "/", "a"},
        {{"DownloadLog", "a", "b"}, "a", "b"},
        {{"DownloadLog", "-LogFolder", "b"}, "-LogFolder", ""},
    };
    for (const auto& [words, parameter, names, needsWork] : k_Cases) {
        SCOPED_TRACE(testing::PrintToString(words));
        const EngineRequest request = Parsed(words);
        const auto& found = request.targets.names;
        EXPECT_EQ(request.parameter, parameter);
        EXPECT_EQ(JoinStrings({found.begin(), found.end()}, ","), names);
        EXPECT_EQ(request.needsWork, needsWork);
    }
}

TEST(EngineCommandLine, RefusesWhatCannotBeCarriedOut)
{
    const struct {
        Words words;
        const char* output = "";
        ExitCode exitCode = k_ExitUsage;
    } k_Cases[] = {
        {{}},
        {{"Lis"}},
        {{"SetProcs"}},
        {{"SetProcs", "render-01"}},
        {{"SetProcs", "", "render-01"}},
        {{"SleepOnIdle", "-1"}},
        {{"EnableProduct", ""}},
        {{"ProductOption", "P", "N"}, "Error: Too few parameters provided for ProductOption"},
        {{"FollowFile", "f", "a", "b"}, "Error: You can only download or follow a file from one"},
        {{"Shutdown", "-regex", "("}, "Error: "},
        {{"Shutdown", "-regex"}, "Error: Missing regex pattern\n"},
        {{"Shutdown", "-regex", "a", ""}, "Error: Missing regex pattern\n"},
        {{"Shutdown", "-Name", "a"}, "Error: Unknown switch: -Name\n"},
        {{"Shutdown", "-connectTimeout", "5", "a"},
         "Error: Unexpected word after -connectTimeout: a\n"},
        {{"CopyFile", "/missing.ini"},
         "Error: Could not load INI file to copy from\n",
         k_ExitFailure},
        {{"CopyFile", "/etc/passwd"}, "Error: There is no section 'Engine'", k_ExitFailure},
        {{"Set", "{Note=a,RestrictedTimes=01:00-23:58}"},
         "Error: Cannot read the value of RestrictedTimes",
         k_ExitFailure},
        {{"Set", "{Pools=a,b}"}, "Error: Cannot read the value of Pools", k_ExitFailure},
        {{"Set", "{Token=abc=}"}, "Error: Cannot read the value of Token", k_ExitFailure},
        {{"Set", R"([{"ID":"1"},{"ID":"2"}])"}, "Error: Set takes one object", k_ExitFailure},
        {{"Set", R"({"ID":"1"},{"ID":"2"})"}, "Error: Set takes one object", k_ExitFailure},
        {{"Set", "[]"}, "Error: Set takes one object", k_ExitFailure},
        {{"Set", R"({DFD3EA42-D630-4326-A33B-9B9125F9B7EA="Extra=-c:4"})"},
         "Error: Cannot read the value of Extra",
         k_ExitFailure},
    };
    for (const auto& [words, output, exitCode] : k_Cases) {
        SCOPED_TRACE(testing::PrintToString(words));
        EngineRequest request;
        const auto refusal = DetermineCommand(EngineCommandLine(words), request);
        ASSERT_TRUE(refusal);
        EXPECT_THAT(refusal->output.c_str(), StartsWith(output));
        EXPECT_EQ(refusal->exitCode, exitCode);
    }
}

TEST(EngineCommandLine, SetKeepsWholeValues)
{
    const EngineRequest request =
        Parsed({"Set", R"( {Note=, Pools="a,b", RestrictedTimes:"01:00-23:58", Name=x\,y,} )"});
    EXPECT_EQ(request.values.Get("Note"), "");
    EXPECT_EQ(request.values.Get("Pools"), "a,b");
    EXPECT_EQ(request.values.Get("RestrictedTimes"), "01:00-23:58");
}

TEST(EngineCommandLine, SetWarnsOfUnknownNamesButKeepsTheirValues)
{
    const std::pair<const char*, const char*> k_Cases[] = {
        {"{Priorty=70}", "Warning: 'Priorty' is not a setting of Engines\n"},
        {R"({"Rack":"B12","Note":""})", "Warning: 'Rack' is not a setting of Engines\n"},
        {"{priority=70,,Name=a}", ""},
        {"{}", ""},
    };
    for (const auto& [object, warning] : k_Cases) {
        testing::internal::CaptureStderr();
        const EngineRequest request = Parsed({"Set", object});
        EXPECT_EQ(testing::internal::GetCapturedStderr(), warning);
        EXPECT_EQ(request.values.Get("Priorty"), String(object).Contains("Priorty") ? "70" : "");
    }
}

TEST(EngineCommandLine, SetReadsJSONAndLeavesOtherTextAsItIs)
{
    const std::pair<const char*, const char*> k_Cases[] = {
        {R"({"Note": "a\/b J\u00f6rg, c:d"})", "a/b J\xc3\xb6rg, c:d"},
        {R"({"Note": 70})", "70"},
        {R"({"Note": 0.7})", "0.7"},
        {R"({Note="C:\new"})", R"(C:\new)"},
        {R"({"Note":"C:\project"})", R"(C:\project)"},
        {R"({"Note"="a\/b"})", R"(a\/b)"},
    };
    for (const auto& [object, note] : k_Cases)
        EXPECT_EQ(Parsed({"Set", object}).values.Note(), note) << object;
}

TEST(EngineCommandLine, SetTakesTheSettingsAndOptionsOfARecord)
{
    Engine source = Node("source", {{"Note", "a/b"}, {"MAC", "001122334455"}}).record;
    const ProductOptions options = {{UID::Full, {{"Path", "/opt"}}}, {UID(k_SomeID), {}}};
    const String record = source.ToJSON(options).TrimLeft(",");
    for (const String& object : {record, "[" + record + "]"}) {
        const EngineRequest request = Parsed({"Set", object.c_str()});
        EXPECT_EQ(request.productOptions, options);
        EXPECT_EQ(request.values.Note(), "a/b");
        EXPECT_TRUE(request.values.Has("Priority"));
        for (const char* name : {"Name", "MAC", "MaxCores", "Status"})
            EXPECT_FALSE(request.values.Has(name)) << name;
    }
}

TEST(EngineCommandLine, RunTakesTheWholeContentsOfAFile)
{
    const std::string script = "first\r\n" + std::string(200'000, 'x') + "\nlast";
    EXPECT_EQ(Parsed({"Run", NewFile(script).c_str()}).parameter, String(script));
}

TEST(EngineTargetSelection, MatchesWholeNamesIDsAndNotes)
{
    KnownEngine engine = Node("RENDER-001", {{"Note", "rack 7"}});
    engine.record.SetID(UID(k_SomeID));

    const std::pair<Words, bool> k_Cases[] = {
        {{"List"}, true},
        {{"WakeOnLan"}, true},
        {{"Shutdown"}, false},
        {{"List", "render-001"}, true},
        {{"List", "RENDER"}, false},
        {{"List", k_SomeID}, true},
        {{"List", "-regex", "RENDER"}, false},
        {{"List", "-regex", "x", R"(RENDER-\d{3})"}, true},
        {{"List", "-regex", "0c9b.*"}, true},
        {{"List", "other", "-regex", "rack ."}, true},
    };
    for (const auto& [words, matches] : k_Cases)
        EXPECT_EQ(Parsed(words).targets.Match(engine.record), matches)
            << testing::PrintToString(words);

    EXPECT_FALSE(Parsed({"List", k_SomeID}).targets.Match(Node(k_SomeID).record));
    const String two = String(k_SomeID) + "," + UID::Full.ToString();
    EXPECT_THAT(Parsed({"Disable", two.c_str()}).targets.ids,
                ElementsAre(UID(k_SomeID), UID::Full));
    EXPECT_THAT(Parsed({"Shutdown"}).targets.ids, ElementsAre(Platform::GetUniqueSystemID()));
}

TEST(EngineHandover, SendsOnlyLinesThatMeanTheSameToTheService)
{
    const Path file = NewFile("[Engine]\n");
    const std::pair<Words, const char*> k_Cases[] = {
        {{"Shutdown", "RENDER 01"}, R"(Shutdown "RENDER 01")"},
        {{"SetNote", "", "a"}, R"(SetNote "" a)"},
        {{"Enable", "-Heartbeat", "9", "-regex", R"(R-\d)"}, R"(Enable -regex R-\d)"},
        {{"Enable", "a", "-ConnectTimeout", "5", "-ConnectTimeout", "6"}, "Enable a"},
        {{"Run", "echo hello"}, R"(Run "echo hello")"},
        {{"SetNote", R"(say "a b")", "a"}, nullptr},
        {{"SetNote", R"(C:\)", "a"}, nullptr},
        {{"SetNote", "a", "b\t"}, nullptr},
        {{"SetNote", "-LogMessages"}, nullptr},
        {{"Run", file.c_str()}, nullptr},
        {{"CopyFile", file.c_str()}, nullptr},
        {{"Enable", "-master", "elsewhere"}, nullptr},
        {{"Enable", "-MasterPort", "1"}, nullptr},
        {{"List"}, nullptr},
        {{"Set", "{A=1}"}, nullptr},
        {{"DispatchLog"}, nullptr},
        {{"DownloadFile", "f"}, nullptr},
    };
    for (const auto& [words, line] : k_Cases) {
        EXPECT_EQ(LineForService(Parsed(words)).value_or("console"), line ? line : "console")
            << testing::PrintToString(words);
    }
}

TEST(EngineSecrets, PrintableLinesShowNoOptionValues)
{
    const std::pair<const char*, const char*> k_Cases[] = {
        {R"(productoption P Token "open sesame" a)", "productoption P Token ********** a"},
        {"ProductOption P Token -sesame", "ProductOption P Token **********"},
        {"ProductOption P", "ProductOption P"},
        {"Set Default {Token=sesame} a -Master host:1", "Set Default ********** a -Master host:1"},
        {R"(SetNote "x = 1" "")", R"(SetNote "x = 1" "")"},
    };
    for (const auto& [line, printable] : k_Cases)
        EXPECT_EQ(PrintableServiceLine(line), printable);
}

TEST(EngineUsageText, AlignsTheHelpAndHidesTheLogCommands)
{
    const std::string usage(EngineUsage());
    const std::string indent(29, ' ');
    EXPECT_THAT(usage,
                HasSubstr("\n\n    DisableProduct <product> Disables processing of Jobs of the "
                          "supplied\n"
                          + indent + "Product"));
    EXPECT_THAT(usage, HasSubstr("<OptionName> <Value>\n" + indent + "Sets"));
    EXPECT_THAT(usage, HasSubstr(".\n\n" + indent + "By default it will list a full report"));
    EXPECT_THAT(usage, Not(HasSubstr("FollowLog")));
}

}
