#include <gmock/gmock.h>
#include <plonix/help.h>
#include <plonix/productmessages.h>
#include <plonix/secrets.h>
#include <zelk/application.h>

#include "support/bytes.h"
#include "support/mutate.h"
#include "support/print.h"
#include "testjobs.h"

using namespace plonix;
using namespace testing;

namespace {

constexpr int k_SampleEngineOption = Parameter::Engine | Parameter::Option;

constexpr ParameterRow k_SampleSubRows[] = {{.name = "-x", .help = "Help of a sub-parameter"}};

constexpr ParameterRow k_SampleRows[] = {
    {.name = "A", .type = Parameter::File, .flags = k_SampleEngineOption, .defaultValue = "a"},
    {.name = "B",
     .type = Parameter::Alternate,
     .flags = Parameter::Engine,
     .settings = {{Setting::Alternate, "D"}}},
    {.name = "C", .type = Parameter::Parameters, .subParameters = k_SampleSubRows},
    {.name = "D", .type = Parameter::Password, .flags = Parameter::Option, .choices = {{"1", "I"}}},
};

constexpr CommandRow k_SampleCommands[] = {
    {.name = "View",
     .flags = Command::ForParent,
     .help = "Help of a command",
     .restriction = "Viewing",
     .itemizer = "Sample Items"},
    {.flags = Command::Separator},
    {.name = "VIEW", .itemizer = "sample items"},
};

Product SampleProduct()
{
    Product product("Class", UID(/*generate=*/true), /*standardParameters=*/false);
    product.SetName("Sample");
    product.AddAlias("  other ");
    product.SetHelp("Short help of the product", "Long help of the product");
    product.SetQueue(Product::Maintenance);
    product.SetDefaultEnabled(false);
    product.SetAutoDetectStrings({{"A", {{"B", "$(A)"}}}});
    AddRows(product, k_SampleRows);
    AddRows(product, k_SampleCommands);
    return product;
}

std::string BinaryFormOfProduct(const Product& product)
{
    return test::Written([&](OutStream& out) { SSaveProduct(product, out); });
}

std::shared_ptr<Product> ProductFromRecord(const std::string& record)
{
    test::BytesIn in(record);
    return SLoadProduct(in);
}

/// The fields of the binary form that come before the queue.
std::string ProductHeader(unsigned version)
{
    return test::Fields(version, UID::Full, "Class", version, "Name", "Short", "Long", true);
}

TEST(Product, FindsTheSameParametersWithAndWithoutAnIndex)
{
    Product product = SampleProduct();
    for (const bool indexed : {false, true}) {
        SCOPED_TRACE(indexed);
        if (indexed)
            product.BuildIndex();
        EXPECT_EQ(product.GetParam("a"), product.GetParam(0));
        EXPECT_EQ(product.GetParam("d"), product.GetParam(1)) << "the first match wins";
        EXPECT_EQ(product.GetParam("-x"), nullptr);
    }
    EXPECT_THAT(product.PathParameters(), ElementsAre(product.GetParam(0), product.GetParam(2)));
}

TEST(Product, EditsNeverLeaveAStaleIndex)
{
    const std::function<void(Product&)> edits[] = {
        [](Product& product) { product.MoveParam(0, 2); },
        [](Product& product) { product.DeleteParam(0); },
        [](Product& product) { product.DeleteParam("b"); },
        [](Product& product) { product.GetMutableParam("A").SetName("E"); },
        [](Product& product) { product.NewParam(Parameter::Text).SetName("E"); },
    };
    for (const auto& edit : edits) {
        Product product = SampleProduct();
        product.BuildIndex();
        edit(product);

        const auto unindexed = product.DeepCopy();
        for (const char* name : {"A", "B", "C", "D", "E"}) {
            const Parameter* found = product.FindParam(name);
            ASSERT_EQ(!found, !unindexed->FindParam(name)) << name;
            EXPECT_TRUE(!found || found->IsName(name)) << name;
        }
    }
}

TEST(Product, TheFirstParameterBringsTheStandardOnes)
{
    Product product("Class", UID::Full);
    AddRow(product, {.name = "Own"});
    AddRow(product, {.name = "OWN"});
    const size_t standard = product.GetParamCount() - 2;
    EXPECT_TRUE(product.FindParam(p_Priority));
    EXPECT_EQ(product.GetParam(standard)->GetName(), "Own");

    product.DeleteParam(product.GetParam(standard)->GetName());
    EXPECT_EQ(product.GetParamCount(), standard);
}

TEST(Product, SetsOnlyEngineOptionDefaultsAndLeavesCopiesAlone)
{
    const Product original = SampleProduct();
    Product changed = original;
    changed.SetDefaults({{"a", "new"}, {"B", "new"}, {"C", "new"}, {"Unknown", "new"}});

    EXPECT_EQ(original.GetParam("A")->GetDefault(), "a");
    OptionMap values = {{"A", "new"}, {"B", "new"}, {"C", "new"}, {"Unknown", ""}};
    changed.FilterOutDefaults(values);
    EXPECT_THAT(values, ElementsAre(Key("B"), Key("C"), Key("Unknown")));
}

TEST(Product, AppliesOverrideListsAndChangeRows)
{
    Product product = SampleProduct();
    product.OverrideDefaults(R"( a = "x;y=z" ;B;Unknown=1)");
    product.OverrideFlags("A=Required, Advanced,Bogus;Unknown=Option");
    EXPECT_EQ(product.GetParam("A")->GetDefault(), R"("x;y=z")");
    EXPECT_EQ(product.GetParam("B")->GetDefault(), "");
    EXPECT_EQ(product.GetParam("A")->GetFlags(), 3);

    const ParameterChange changes[] = {
        {.name = "Unknown", .defaultValue = "1"},
        {.name = "A", .addFlags = Parameter::Shell, .removeFlags = Parameter::Required}};
    ChangeRows(product, changes);
    EXPECT_EQ(product.GetParam("A")->GetFlags(), Parameter::Advanced | Parameter::Shell);
    EXPECT_EQ(product.GetParam("A")->GetDefault(), R"("x;y=z")");
}

TEST(Product, ItemizesMovesAndDeletesCommands)
{
    Command::InstallSubMenuItemizer("Sample Items", [](const String& command, const Job& job) {
        return command + ";" + job.Name();
    });
    test::TestJob job;
    job.SetName("Shot");
    Product product = SampleProduct();
    EXPECT_EQ(product.GetCommand(0)->Itemize(job), "View;Shot");
    EXPECT_EQ(product.GetCommand(2)->Itemize(job), "");

    product.MoveCommand(2, 0);
    product.DeleteCommand("view");
    EXPECT_EQ(product.GetCommand(0)->GetName(), "View");
    EXPECT_TRUE(product.GetCommand(1)->IsSeparator());
    EXPECT_EQ(product.GetCommand(2), nullptr);
}

TEST(Product, ExpandingADeepCopyLeavesTheSourceAlone)
{
    const Product product = SampleProduct();
    const std::string stored = BinaryFormOfProduct(product);
    EXPECT_THAT(stored, Not(HasSubstr("elp of")));

    const auto copy = product.DeepCopy();
    copy->ExpandHelp();
    EXPECT_THAT(BinaryFormOfProduct(*copy),
                AllOf(HasSubstr("Short help"), HasSubstr("Long help"), HasSubstr("of a command"),
                      HasSubstr("of a sub-parameter")));
    EXPECT_EQ(BinaryFormOfProduct(product), stored);

    copy->SimplifyHelp();
    EXPECT_EQ(BinaryFormOfProduct(*copy), stored);
}

TEST(Secrets, AreMaskedByNameOrKind)
{
    Product product = SampleProduct();
    product.DeleteParam("B");
    PlonixObject object;
    object.Load("A=plain,D=secret,PASSWORD=secret");

    EXPECT_THAT(
        MaskSecrets(object, &product).GetValues().ToMap(),
        ElementsAre(Pair("A", "plain"), Pair("D", k_SecretMask), Pair("PASSWORD", k_SecretMask)));
    EXPECT_EQ(object.Get("D"), "secret");
}

TEST(Secrets, IncludeAGroupThatContainsOne)
{
    static constexpr ParameterRow k_Login[] = {{.name = "Token", .type = Parameter::Password}};
    static constexpr ParameterRow k_Rows[] = {
        {.name = "Login", .type = Parameter::Parameters, .subParameters = k_Login}};
    Product product = SampleProduct();
    AddRows(product, k_Rows);

    EXPECT_TRUE(IsSecret("Login", &product));
    EXPECT_FALSE(IsSecret("C", &product));
}

TEST(ProductBinary, KeepsItsLayout)
{
    constexpr uint64 none = 0, one = 1;
    const std::string record = ProductHeader(k_PlonixVersion)
        + test::Fields(int8_t{2}, one, " alias")
        + test::Fields(one, uint8_t{14}, -1, one, "Name", "G", one, "value", "display")
        + test::Fields(one, uint8_t{2}, 0, none, none)
        + test::Fields(one, "View", 5, "Help", "Restriction", "Itemizer")
        + test::Fields(one, "Trigger", one, "Target", "$(Trigger)");

    const auto product = ProductFromRecord(record);
    EXPECT_EQ(product->LongHelp(), "Long");
    EXPECT_EQ(product->Queue(), Product::Maintenance);
    EXPECT_TRUE(product->IsName(" ALIAS"));
    ASSERT_EQ(product->GetParamCount(), 1);
    EXPECT_EQ(product->GetParam("G")->GetFlags(), -1);
    EXPECT_EQ(product->GetParam("G")->GetChoice(0), "value");
    EXPECT_EQ(product->GetParam("G")->GetSubParam(0)->GetType(), Parameter::Int);
    EXPECT_EQ(product->GetCommand(0)->GetRestrictionName(), "Restriction");
    EXPECT_EQ(product->GetAutoDetectStrings().at("Trigger").at("target"), "$(Trigger)");
    EXPECT_EQ(BinaryFormOfProduct(*product), record);
}

TEST(ProductBinary, ReadsOlderVersions)
{
    const std::tuple<unsigned, std::string, Product::DispatchQueue, size_t> cases[] = {
        {0x40170004, test::Fields(UID::Full), Product::LargeFileTransfer, 0},
        {0x40170005, test::Fields(UID::Null), Product::GeneralPurpose, 1},
        {0x40180082, test::Fields(UID::Full), Product::LargeFileTransfer, 1},
        {0x40180083, test::Fields(int8_t{2}), Product::Maintenance, 1}};
    for (const auto& [version, queueField, queue, rules] : cases) {
        const auto product =
            ProductFromRecord(ProductHeader(version) + queueField
                              + test::Fields(0ull, 0ull, 0ull, 1ull, "Rule", 0ull));
        EXPECT_EQ(product->Queue(), queue) << std::hex << version;
        EXPECT_THAT(product->GetAutoDetectStrings(), SizeIs(rules)) << std::hex << version;
    }
}

TEST(ProductBinary, RejectsUnknownKindsAndDeepNesting)
{
    const auto nested = [](uint8_t kind, int depth) {
        std::string record = ProductHeader(k_PlonixVersion) + test::Fields(int8_t{0}, 0ull);
        for (int i = 0; i < depth; ++i)
            record += test::Fields(1ull, kind, 0, 0ull, 0ull);
        return record + test::Fields(0ull, 0ull, 0ull);
    };
    EXPECT_NO_THROW(ProductFromRecord(nested(21, 1)));
    EXPECT_THROW(ProductFromRecord(nested(22, 1)), Exception);
    EXPECT_NO_THROW(ProductFromRecord(nested(Parameter::Parameters, 64)));
    EXPECT_THROW(ProductFromRecord(nested(Parameter::Parameters, 65)), Exception);
}

TEST(ProductBinary, SurvivesDamage)
{
    test::Mutate(BinaryFormOfProduct(SampleProduct()),
                 [](const std::string& record) { ProductFromRecord(record)->BuildIndex(); });
}

class HelpTexts : public Test {
protected:
    ~HelpTexts() override { DefaultHelpTexts::SetAll({}); }

    static void Receive(const vector<String>& texts)
    {
        const auto message = SyncHelpMsg::Create();
        message->m_HelpTexts = texts;
        message->CallHandlers();
    }
};

TEST_F(HelpTexts, IDsAreTheSameInEveryProgram)
{
    const std::pair<const char*, const char*> cases[] = {{"", ""},
                                                         {"123456789", "123456789"},
                                                         {"0123456789", "128d0795c83"},
                                                         {"Größe des Bildes", "4677c18876f"},
                                                         {"line one\nline two", "37bbd92928d"}};
    for (const auto& [text, id] : cases) {
        EXPECT_EQ(DefaultHelpTexts::TextToId(text), id);
        EXPECT_EQ(DefaultHelpTexts::TextToId(id), id);
        EXPECT_EQ(DefaultHelpTexts::IdToText(id), text);
    }
}

TEST_F(HelpTexts, AClientWithTheMastersTableRegistersNothing)
{
    Receive({"The job priority", "First", "FIRST"});

    EXPECT_EQ(DefaultHelpTexts::IdToText("2925f041d27"), "The job priority");
    EXPECT_EQ(DefaultHelpTexts::TextToId("Some new help"), "Some new help");
    EXPECT_THAT(SGetAllHelp(), ElementsAre("The job priority", "First"));
}

TEST_F(HelpTexts, TheMasterTracksChangesAndIgnoresTablesFromClients)
{
    const test::FakeProgram master(test::FakeProgram::k_Master);
    SGetAllHelp();
    EXPECT_FALSE(SHasHelpTableChanged());

    DefaultHelpTexts::TextToId("Help on the master");
    EXPECT_TRUE(SHasHelpTableChanged());
    Receive({"From a client"});
    EXPECT_THAT(SGetAllHelp(), ElementsAre("Help on the master"));
}

}
