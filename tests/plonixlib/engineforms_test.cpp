#include <gmock/gmock.h>
#include <picojson.h>
#include <plonix/appevents.h>
#include <plonix/appqueries.h>
#include <plonix/engine.h>
#include <plonix/jobfactory.h>
#include <plonix/parameterrows.h>
#include <plonix/parametervalues.h>
#include <plonix/product.h>
#include <zelk/commandline.h>
#include <zelk/inifile.h>

#include "support/mutate.h"
#include "support/print.h"

using namespace plonix;
using namespace testing;

namespace {

constexpr UID k_EngineProduct("aaaaaaaa-0000-0000-0000-000000000001");

constexpr ParameterRow k_EngineProductRows[] = {
    {.name = "Executable", .defaultValue = "render"},
    {.name = "Threads", .type = Parameter::Int, .defaultValue = "4"},
    {.name = "Licence", .type = Parameter::Password},
};

class EngineFormsTest : public Test {
protected:
    EngineFormsTest()
    {
        const auto product =
            std::make_shared<Product>("", k_EngineProduct, /*standardParameters=*/false);
        product->SetName("Renderer");
        AddRows(*product, k_EngineProductRows);
        ProductManager::InstallProduct(product);
        m_Engine.SetID(UID(true));
    }

    ~EngineFormsTest() override
    {
        ProductManager::ResetProducts();
        PlonixObject::Erase(k_DefaultEngineID);
    }

    static const Product& Description()
    {
        CommandLine commandLine;
        PlonixAppStartupEvt(/*success=*/true, commandLine, /*optionsRead=*/true).Trigger();
        return *Engine::TypeInfo();
    }

    String Display(const char* name, const String& value)
    {
        m_Engine.Set(name, value);
        return Description().GetParam(name)->Get(m_Engine);
    }

    Engine m_Engine;
};

}

TEST_F(EngineFormsTest, JSONOfSeveralEnginesFormsAValidList)
{
    CommonEngine defaults;
    defaults.SetPriority(50);
    CommonEngine::ApplyDefault(defaults);
    m_Engine.SetName("a \"b\"\\\n\x01");

    String list = m_Engine.ToJSON({}).TrimLeft(",");
    list += Engine().ToJSON({});
    picojson::value json;
    ASSERT_EQ(picojson::parse(json, '[' + list + ']'), "") << list;

    ASSERT_THAT(json.get<picojson::array>(), SizeIs(2));
    EXPECT_THAT(json.get(0).get<picojson::object>(),
                SizeIs(1 + Engine::CommonParameterNames().size()));
    EXPECT_EQ(String(json.get(0).get("ID").to_str()), m_Engine.ID().ToString());
    EXPECT_EQ(String(json.get(0).get("Name").to_str()), m_Engine.Name());
    EXPECT_EQ(json.get(1).get("Priority").to_str(), "50");
}

TEST_F(EngineFormsTest, JSONReadsBackSettingsAndOptionsWithoutFactsOrSecrets)
{
    const String awkward = "C:\\new/\"x\"\r\n\x02\xC3\xA9";
    m_Engine.SetNote(awkward);
    m_Engine.SetName("node");
    const ProductOptions options = {
        {k_EngineProduct, {{"Executable", awkward}, {"Licence", "hunter2"}}},
        {UID::Full, {{"password", "hunter2"}}},
    };

    // The second result begins with a comma.
    for (const String& json : {m_Engine.ToJSON(options), m_Engine.ToJSON(options)}) {
        Engine copy;
        ProductOptions read;
        copy.FromJSON(json, read);

        EXPECT_FALSE(json.Contains("hunter2"));
        EXPECT_EQ(copy.Note(), awkward);
        EXPECT_EQ(copy.Name(), "");
        EXPECT_FALSE(copy.ID());
        EXPECT_EQ(read,
                  (ProductOptions{{k_EngineProduct, {{"Executable", awkward}}}, {UID::Full, {}}}));
    }
}

TEST_F(EngineFormsTest, FromJSONAcceptsOptionStringsAndNumbers)
{
    ProductOptions options = {{k_EngineProduct, {{"Executable", "replaced"}}}};
    m_Engine.FromJSON(
        "{Priority=7, enabled=yes, " + k_EngineProduct.ToString() + "=\"{Threads=2}\"}", options);
    m_Engine.FromJSON(R"({"UseCores": 12})", options);

    EXPECT_EQ(m_Engine.GetValues().ToMap(), (OptionMap{{"Priority", "7"}, {"UseCores", "12"}}));
    EXPECT_EQ(options[k_EngineProduct], (OptionMap{{"Threads", "2"}}));
}

TEST_F(EngineFormsTest, DamagedSettingsCannotCrashTheirUsers)
{
    const String json =
        R"({"Restricted":"1","RestrictedDays":"monday","RestrictedTimes":"9:00-17:00","UseGPUs":"12",")"
        + k_EngineProduct.ToString() + R"(":{"a":1e99}})";

    test::Mutate(json, [](const std::string& text) {
        Engine engine;
        ProductOptions options;
        engine.FromJSON(text, options);
        engine.IsRestricted(Time(2024, 1, 1, 12, 0, 0, 0));
        engine.ReadyGPUs();
    });
}

TEST_F(EngineFormsTest, INIHoldsOnlyWhatDiffersFromTheDefaults)
{
    m_Engine.SetName("node");
    m_Engine.SetPriority(60);
    IniFile file;
    m_Engine.ToEngineINI(
        file,
        {{k_EngineProduct, {{"executable", "other"}, {"Threads", "04"}, {"Unknown", "1"}}},
         {UID::Full, {{"Executable", "other"}}}});
    EXPECT_EQ(file.SectionCount(), 2U);
    EXPECT_EQ(file.KeyCount(k_EngineProduct.ToString()), 1U);

    file.SetValue(k_EngineProduct.ToString(), "Threads", String("4"));
    file.SetValue(UID::Full.ToString(), "Executable", String("other"));
    file.ResetCurrentSection();
    Engine copy;
    ProductOptions read;
    copy.FromEngineINI(file, read);

    EXPECT_EQ(copy.GetValues().ToMap(), (OptionMap{{"Priority", "60"}}));
    EXPECT_EQ(read, (ProductOptions{{k_EngineProduct, {{"executable", "other"}}}}));
}

TEST_F(EngineFormsTest, DescribesOnlyValuesThatAnEngineHas)
{
    const vector<String> names = Engine::CommonParameterNames();
    EXPECT_THAT(names, IsSupersetOf({p_Name, p_Priority, p_OS}));
    EXPECT_TRUE(std::ranges::is_sorted(names, String::ciless()));

    const Product& description = Description();
    for (const Parameter& parameter : description.GetParams()) {
        if (parameter.GetType() != Parameter::Separator && parameter.GetName() != p_ID) {
            EXPECT_THAT(names, Contains(parameter.GetName()));
        }
    }
    EXPECT_EQ(description.GetParam(p_Status)->GetDisplay(String("-1")), "Asleep");
    EXPECT_THAT(description.GetParam(p_WorkStartedEvt)->GetHelp().c_str(),
                HasSubstr("successfully. Use $(Name)"));
}

TEST_F(EngineFormsTest, DisplaysMemoryAndProducts)
{
    EXPECT_EQ(Display(p_RAM, "1000"), "1000 MB");
    EXPECT_EQ(Display(p_RAM, "1001"), "0.97 GB");
    EXPECT_EQ(Display(p_RAM, "1000000"), "976.56 GB");
    EXPECT_EQ(Display(p_RAM, "1000001"), "0.95 TB");
    EXPECT_EQ(Display(p_DisableProducts, UIDsToString(vector<UID>{UID::Full, k_EngineProduct})),
              "Renderer");
}

TEST_F(EngineFormsTest, DisplaysPoolsBetweenTheEngineAndTheFarm)
{
    struct PoolNames : AppQueries {
        String GetPoolName(const UID& id) const override { return names.at(id); }

        map<UID, String> names;
        Registration registration{*this};
    } app;
    app.names = {{m_Engine.ID(), "node"}, {UID::Full, "GPU"}, {UID::Null, "Whole System"}};

    EXPECT_EQ(Display(p_Pools, UID::Full.ToString()), "node > GPU > Whole System");
    app.names[UID::Null] = "None";
    EXPECT_EQ(Display(p_Pools, ""), "node");
}
