#include <thread>

#include <gmock/gmock.h>
#include <plonix/enginemessages.h>
#include <plonix/plonixapp.h>
#include <plonix/productevents.h>
#include <plonix/productjson.h>
#include <plonix/productmessages.h>
#include <zelk/file.h>

#include "support/application.h"
#include "support/files.h"
#include "support/print.h"
#include "support/threads.h"
#include "testjobs.h"

using namespace plonix;
using namespace testing;

namespace {

constexpr int k_FactoryOption = Parameter::Engine | Parameter::Option;

constexpr ParameterRow k_FactoryRows[] = {
    {.name = "Threads", .flags = k_FactoryOption, .defaultValue = "1"},
    {.name = "Key", .type = Parameter::Password, .flags = k_FactoryOption},
};

class ProductTableTest : public Test, public Receiver {
protected:
    ProductTableTest()
    {
        ProductInstalledEvt::AddHandler(this, [this](ProductInstalledEvt& event) {
            EXPECT_EQ(JobFactory::GetProduct(event.product->GetType()), event.product);
            m_Installed.push_back(event.product->Name());
        });
        ProductRemovedEvt::AddHandler(
            this, [this](ProductRemovedEvt& event) { m_Removed.push_back(event.typeID); });
    }

    bool IsListed() const { return JobFactory::IsOffered(m_Type); }

    String DefaultOf(const char* name) const
    {
        return JobFactory::GetTypeParameterInfo(m_Type, name)->GetDefault();
    }

    static std::string Statistics()
    {
        char text[65536] = {};
        FILE* file = fmemopen(text, sizeof(text) - 1, "w");
        JobFactory::ReportStatistics(file);
        fclose(file);
        return text;
    }

    const UID m_Type = test::InstallProduct(k_FactoryRows, "First");
    vector<String> m_Installed;
    vector<UID> m_Removed;
};

TEST_F(ProductTableTest, RefusesUnusableProducts)
{
    const auto untyped = test::NewProduct();
    untyped->SetType(UID::Null);
    const auto classless = test::NewProduct();
    classless->SetClass("No Such Class");

    EXPECT_FALSE(JobFactory::InstallProduct(nullptr));
    EXPECT_FALSE(JobFactory::InstallProduct(untyped));
    EXPECT_FALSE(JobFactory::InstallProduct(classless));
    EXPECT_THAT(m_Installed, IsEmpty());
    EXPECT_THROW(JobFactory::InstallClass("Empty", nullptr), Exception);
}

TEST_F(ProductTableTest, AddsStandardParametersOnlyToAnEmptyProduct)
{
    const auto product = std::make_shared<Product>(test::NewProduct()->Class(), m_Type,
                                                   /*standardParameters=*/false);
    ASSERT_TRUE(JobFactory::InstallProduct(product));
    EXPECT_EQ(DefaultOf("Priority"), "50");

    AddRows(*product, k_FactoryRows);
    ASSERT_TRUE(JobFactory::InstallProduct(product));
    EXPECT_FALSE(JobFactory::GetTypeParameterInfo(m_Type, "Priority"));
    EXPECT_TRUE(JobFactory::GetTypeParameterInfo(m_Type, "WorkStartedEvt"));
}

TEST_F(ProductTableTest, AnInstalledProductNeverChanges)
{
    const auto edited = JobFactory::GetMutableProduct(m_Type);
    edited->OverrideDefaults("Threads=2");
    EXPECT_EQ(DefaultOf("Threads"), "1");

    ProductMsg::Create(edited)->CallHandlers();
    edited->OverrideDefaults("Threads=3");
    EXPECT_EQ(DefaultOf("Threads"), "2");
    EXPECT_THAT(m_Installed, ElementsAre("First"));
    EXPECT_THROW(JobFactory::GetMutableProduct(UID::Full), Exception);
}

TEST_F(ProductTableTest, DefaultOptionsSwapInACopy)
{
    const auto before = JobFactory::GetProduct(m_Type);
    vector<String> announced;
    EngineDefaultOptionChangedEvt::AddHandler(this, [&](EngineDefaultOptionChangedEvt& event) {
        announced.push_back(event.product->GetParam("Threads")->GetDefault());
    });

    for (const UID& type : {UID::Full, m_Type}) {
        const auto message = DefaultEngineOptionsMsg::Create();
        message->m_ProductID = type;
        message->AddOption("Threads", "8");
        message->CallHandlers();
    }

    EXPECT_EQ(DefaultOf("Threads"), "8");
    EXPECT_EQ(before->GetParam("Threads")->GetDefault(), "1");
    EXPECT_THAT(announced, ElementsAre("8"));
    EXPECT_THAT(m_Installed, IsEmpty());
}

TEST_F(ProductTableTest, AThreadSeesTheChangesOfOthersAndKeepsWhatItHolds)
{
    const auto held = JobFactory::GetTypeParameterInfo(m_Type, "Threads");

    std::jthread([&] { ProductManager::SetDefaults(m_Type, {{"Threads", "8"}}); });
    EXPECT_EQ(DefaultOf("Threads"), "8");

    std::jthread([&] { ProductManager::RemoveProduct(m_Type); });
    EXPECT_FALSE(JobFactory::GetProduct(m_Type));
    EXPECT_EQ(held->GetDefault(), "1");
}

TEST_F(ProductTableTest, AThreadFindsProductsAfterItsCacheIsDestroyed)
{
    struct LateLookup {
        ~LateLookup() { EXPECT_THAT(JobFactory::GetProduct(type), testing::NotNull()); }
        UID type;
    };

    std::jthread([&] {
        thread_local const LateLookup late{m_Type}; // created first, so destroyed last
        EXPECT_TRUE(JobFactory::GetProduct(m_Type));
    });
}

TEST_F(ProductTableTest, OnlyAnExplicitDefaultReplacesASecretOfTheMaster)
{
    std::optional<test::FakeProgram> master(test::FakeProgram::k_Master);
    const auto imported = JobFactory::GetMutableProduct(m_Type);
    ProductManager::SetDefaults(m_Type, {{"Key", "secret"}, {"Threads", "8"}});

    ProductManager::InstallProduct(imported);
    EXPECT_EQ(DefaultOf("Key"), "secret");
    EXPECT_EQ(DefaultOf("Threads"), "1");

    master.reset(); // a client takes the master's products as they are
    ProductManager::InstallProduct(imported);
    EXPECT_EQ(DefaultOf("Key"), "");

    master.emplace(test::FakeProgram::k_Master);
    ProductManager::SetDefaults(m_Type, {{"Key", "secret"}});
    imported->OverrideDefaults("Key=");
    ProductManager::InstallProduct(imported);
    EXPECT_EQ(DefaultOf("Key"), "");
}

TEST_F(ProductTableTest, FindsTypesByIDNameOrAlias)
{
    const auto product = test::NewProduct("Findable");
    product->AddAlias("find-me");
    JobFactory::InstallProduct(product);

    const std::pair<String, UID> cases[] = {{m_Type.ToString(), m_Type},
                                            {"FINDABLE", product->GetType()},
                                            {"Find-Me", product->GetType()},
                                            {UID::Full.ToString(), UID::Null},
                                            {"nothing", UID::Null}};
    for (const auto& [text, expected] : cases) {
        UID type = UID::Full;
        EXPECT_EQ(JobFactory::FindType(text, type), bool(expected)) << text;
        EXPECT_EQ(type, expected) << text;
    }
}

TEST_F(ProductTableTest, CreatingAJobNeedsAProductAClassAndAResult)
{
    const auto fails = [](const char* message) {
        return ThrowsMessage<Exception>(StartsWith(message));
    };
    const auto create = [this] { JobFactory::CreateJob(m_Type); };

    const auto product = JobFactory::GetMutableProduct(m_Type);
    product->SetClass("Barren " + m_Type.ToString());
    ProductManager::InstallProduct(product);
    EXPECT_THAT(create, fails("Could not find class 'Barren"));

    JobFactory::InstallClass(product->Class(), [](const UID&) { return nullptr; });
    EXPECT_THAT(create, fails("Create method returned empty"));

    ProductManager::RemoveProduct(m_Type);
    EXPECT_THAT(create, fails("Asked to get class info for a Product that is not installed"));
}

TEST_F(ProductTableTest, RemovalWaitsForEveryJobAndCopy)
{
    auto job = JobFactory::CreateJob(m_Type);
    EXPECT_TRUE(job->ID());
    EXPECT_EQ(job->Type(), m_Type);
    auto copy = std::make_shared<test::TestJob>(static_cast<test::TestJob&>(*job));
    EXPECT_THAT(Statistics(), HasSubstr(("{" + m_Type.ToString() + "} outstanding: 2\n").c_str()));

    RemoveProductMsg::Create(m_Type)->CallHandlers();
    EXPECT_THAT(m_Removed, ElementsAre(m_Type));
    EXPECT_FALSE(IsListed());

    job.reset();
    EXPECT_TRUE(JobFactory::GetProduct(m_Type));
    copy.reset();
    EXPECT_FALSE(JobFactory::GetProduct(m_Type));
}

TEST_F(ProductTableTest, AClientKeepsARemovedProductUntilTheMasterNeedsItNoLonger)
{
    const auto product = JobFactory::GetMutableProduct(m_Type);
    product->SetName("Replaced");
    const auto message = ProductMsg::Create(product);
    message->m_Removed = true;
    message->CallHandlers();
    EXPECT_FALSE(IsListed());
    JobFactory::CreateJob(m_Type).reset();
    JobFactory::CreateJob(m_Type).reset(); // a tool receives one job after another

    UID found;
    EXPECT_TRUE(JobFactory::FindType("Replaced", found)) << "its jobs must be found";
    const auto successor = test::NewProduct("Replaced");
    successor->SetType(UID("ffffffff-0000-0000-0000-000000000000")); // comes after the other
    JobFactory::InstallProduct(successor);
    EXPECT_TRUE(JobFactory::FindType("Replaced", found));
    EXPECT_EQ(found, successor->GetType());
    ProductManager::RemoveProduct(successor->GetType());

    ProductMsg::Create(JobFactory::GetProduct(m_Type))->CallHandlers();
    EXPECT_TRUE(IsListed()) << "it was installed again";
    message->CallHandlers();
    RemoveProductMsg::Create(m_Type)->CallHandlers();
    EXPECT_FALSE(JobFactory::GetProduct(m_Type));
}

TEST_F(ProductTableTest, InstallingCancelsAPendingRemoval)
{
    auto job = JobFactory::CreateJob(m_Type);
    ProductManager::RemoveProduct(m_Type);
    JobFactory::InstallProduct(JobFactory::GetProduct(m_Type));
    job.reset();
    EXPECT_TRUE(IsListed());
}

TEST_F(ProductTableTest, JobsStayCountedAcrossAReconnection)
{
    const auto product = JobFactory::GetProduct(m_Type);
    const auto job = JobFactory::CreateJob(m_Type);
    ProductManager::ResetProducts();
    EXPECT_THAT(JobFactory::ListProducts(), IsEmpty());

    ProductManager::InstallProduct(product);
    ProductManager::RemoveProduct(m_Type);
    EXPECT_TRUE(JobFactory::GetProduct(m_Type));
}

TEST_F(ProductTableTest, TheNullIDRestoresTheDefaultProducts)
{
    const auto builtIn = test::NewProduct("Built In");
    InstallDefaultProductsEvt::AddHandler(this,
                                          [&](Event&) { JobFactory::InstallProduct(builtIn); });
    ProductManager::RemoveProduct(UID::Null);

    EXPECT_FALSE(IsListed());
    EXPECT_THAT(JobFactory::ListProducts(), Contains(builtIn->GetType()));
    EXPECT_THAT(m_Removed, ElementsAre(UID::Null));
}

TEST_F(ProductTableTest, LoadsProductFilesInNameOrderAndSkipsBadOnes)
{
    const auto directory = std::filesystem::temp_directory_path() / m_Type.ToString().c_str();
    for (const char* name : {"c.json", "a.JSON", "d.json.old", "e.json"})
        test::Fill(directory / "Modules" / name, SSaveProduct(*test::NewProduct(name), true));
    test::Fill(directory / "Modules" / "b.json", "{");

    const Path appDir = std::exchange(File::s_AppDir, Path(directory.c_str()));
    JobFactory::LoadDefaultProducts();
    File::s_AppDir = appDir;

    EXPECT_THAT(m_Installed, ElementsAre("a.JSON", "c.json", "e.json"));
}

TEST_F(ProductTableTest, AutoDetectRunsTheClassAndThenTheRulesInOrder)
{
    const auto product = JobFactory::GetMutableProduct(m_Type);
    product->SetClass("Detecting");
    product->SetAutoDetectStrings(
        {{"Scene", {{"First", "$(ByClass)+1"}, {"second", "$(First)+2"}}}});
    JobFactory::InstallClass(
        "Detecting", [](const UID&) { return nullptr; },
        [](const UID&, const String& changed, OptionMap& values) { values["ByClass"] = changed; });
    JobFactory::InstallProduct(product);

    OptionMap values;
    EXPECT_TRUE(JobFactory::AutoDetect(m_Type, "scene", values));
    EXPECT_THAT(values, ElementsAre(Pair("ByClass", "scene")));
    EXPECT_TRUE(JobFactory::AutoDetect(m_Type, "Scene", values));
    EXPECT_EQ(values["Second"], "Scene+1+2");

    values.clear();
    PlonixApp::GetOptions().SetValue(m_Type.ToString(), "AutoDetect", false);
    EXPECT_FALSE(JobFactory::AutoDetect(m_Type, "Scene", values));
    EXPECT_THAT(values, IsEmpty());
}

TEST_F(ProductTableTest, MonitorsCollectTheJobsOfTheirThread)
{
    const JobFactory::Monitor outer;
    {
        const JobFactory::Monitor inner;
        const auto job = JobFactory::CreateJob(m_Type);
        test::Elsewhere([this] { return JobFactory::CreateJob(m_Type); });
        EXPECT_THAT(inner, ElementsAre(job));
    }
    JobFactory::CreateJob(m_Type);
    EXPECT_THAT(outer, SizeIs(2));
}

TEST_F(ProductTableTest, ConcurrentChangesAreAllKept)
{
    constexpr int k_Changes = 200;
    const auto change = [this](const char* name) {
        for (int i = 1; i <= k_Changes; ++i) {
            const auto job = JobFactory::CreateJob(m_Type);
            ProductManager::SetDefaults(m_Type, {{name, std::to_string(i)}});
            ASSERT_EQ(DefaultOf(name).Int(), i);
        }
    };
    {
        const std::jthread threads(change, "Threads"), key(change, "Key");
    }
    ProductManager::RemoveProduct(m_Type);
    EXPECT_FALSE(JobFactory::GetProduct(m_Type)) << "a job is still counted";
}

}
