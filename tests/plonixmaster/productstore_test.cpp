#include <plonix/productevents.h>
#include <plonix/productmessages.h>
#include <support/application.h>
#include <support/eventually.h>

#include "mirrorstream.h"

namespace test {
namespace {

using testing::ElementsAre;

constexpr ParameterRow k_RowsWithHelp[] = {{.name = "Scene", .help = "The scene file to render"}};

class ProductStore : public testing::Test {
protected:
    void SetUp() override { ProductManager::ResetProducts(); }

    vector<String> TakeTypeNames(const Client& client)
    {
        vector<String> names;
        for (const auto& message : farm.host.Take(client))
            names.push_back(message->TypeName());
        return names;
    }

    vector<UID> Reload()
    {
        farm.Restart();
        ProductManager::ResetProducts();
        farm->products.Load();
        return JobFactory::ListProducts();
    }

    /// Becomes the primary with the stored data.
    void StartNewTerm()
    {
        farm->ClearData();
        ProductManager::ResetProducts();
        farm->products.Load();
        farm->LoadData();
    }

    TestFarm farm;
};

TEST_F(ProductStore, SendsProductsToEveryoneButHelpNotToEngines)
{
    const Client client = farm.host.AddClient("Client");
    const Client engine = farm.host.AddClient("Engine", k_EngineClient);
    const auto expectOneProduct = [&] {
        EXPECT_THAT(TakeTypeNames(client),
                    ElementsAre("SyncHelpMsg", "ProductMsg", "EndProductsMsg"));
        EXPECT_THAT(TakeTypeNames(engine), ElementsAre("ProductMsg", "EndProductsMsg"));
    };

    const UID type = InstallProduct(k_RowsWithHelp);
    expectOneProduct();
    farm->products.SendAll(client);
    farm->products.SendAll(engine);
    expectOneProduct();

    JobFactory::InstallProduct(JobFactory::GetProduct(type));
    EXPECT_THAT(TakeTypeNames(client), ElementsAre("ProductMsg", "EndProductsMsg"));
    farm.Receive(client, RemoveProductMsg::Create(type));
    EXPECT_EQ(farm.host.Take<RemoveProductMsg>(engine).at(0)->m_ID, type);
}

TEST_F(ProductStore, AResetReachesTheClientsAsSingleChanges)
{
    const Client client = farm.host.AddClient("Client");
    const auto builtIn = NewProduct();
    Receiver module;
    InstallDefaultProductsEvt::AddHandler(&module,
                                          [&](Event&) { JobFactory::InstallProduct(builtIn); });
    const UID custom = InstallProduct();
    farm.host.Take(client);

    farm.Receive(client, RemoveProductMsg::Create(UID::Null));
    vector<UID> installed, removed;
    for (const auto& message : farm.host.Take(client)) {
        if (message->Type() == ProductMsg::TYPE())
            installed.push_back(ProductMsg::From(message)->m_Product->GetType());
        else if (message->Type() == RemoveProductMsg::TYPE())
            removed.push_back(RemoveProductMsg::From(message)->m_ID);
    }
    EXPECT_THAT(installed, ElementsAre(builtIn->GetType()));
    EXPECT_THAT(removed, ElementsAre(custom));
    module.DisconnectAll();
}

TEST_F(ProductStore, AProductStaysEverywhereUntilItsLastJobHasGone)
{
    const Client client = farm.host.AddClient("Client");
    const UID type = InstallProduct();
    auto job = JobFactory::CreateJob(type);
    farm.host.Take(client);

    farm.Receive(client, RemoveProductMsg::Create(type));
    farm->products.AnnounceRemovals();
    const auto messages = farm.host.Take(client);
    ASSERT_THAT(messages, testing::SizeIs(2));
    EXPECT_TRUE(ProductMsg::From(messages[0])->m_Removed) << "clients would still offer it";
    EXPECT_EQ(messages[1]->Type(), EndProductsMsg::TYPE());
    farm->products.SendAll(client);
    EXPECT_TRUE(farm.host.Take<ProductMsg>(client).at(0)->m_Removed);
    JobFactory::InstallProduct(JobFactory::GetProduct(type));
    EXPECT_FALSE(farm.host.Take<ProductMsg>(client).at(0)->m_Removed);
    farm.Receive(client, RemoveProductMsg::Create(type));
    EXPECT_THAT(Reload(), ElementsAre(type)) << "the job could not be loaded";

    ProductManager::RemoveProduct(type);
    job.reset();
    farm->products.AnnounceRemovals();
    EXPECT_EQ(farm.host.Take<RemoveProductMsg>(client).at(0)->m_ID, type);
}

TEST_F(ProductStore, ANewTermStartsWithTheSameProductsDespiteAPendingRemoval)
{
    const UID kept = InstallProduct(), removed = InstallProduct();
    const auto job = JobFactory::CreateJob(removed);
    ProductManager::RemoveProduct(removed);

    farm->ClearData();
    ProductManager::ResetProducts();
    farm->products.Load();
    EXPECT_THAT(JobFactory::ListProducts(), testing::UnorderedElementsAre(kept, removed));
}

TEST_F(ProductStore, APendingRemovalSurvivesARestart)
{
    const UID kept = InstallProduct(), type = InstallProduct();
    auto job = JobFactory::CreateJob(type);
    const UID id = job->ID();
    farm->jobs.InsertFromPrimary(job);
    job.reset();
    const auto other = JobFactory::CreateJob(kept);
    ProductManager::RemoveProduct(type);
    ProductManager::RemoveProduct(kept);
    JobFactory::InstallProduct(JobFactory::GetProduct(kept));

    StartNewTerm();
    ASSERT_TRUE(farm->jobs.FindPublished(id)) << "its product was removed too early";
    EXPECT_THAT(JobFactory::ListProducts(), ElementsAre(kept));

    farm->jobs.FindAndLock(id).Erase();
    EXPECT_TRUE(Eventually([&] { return !JobFactory::GetProduct(type); }));
}

TEST_F(ProductStore, APendingRemovalSurvivesATakeover)
{
    const auto kept = NewProduct(), removed = NewProduct();
    for (const auto& product : {kept, removed})
        JobFactory::InstallProduct(product);
    auto job = JobFactory::CreateJob(removed->GetType());
    const Client mirror = AddMirror(farm);
    ProductManager::RemoveProduct(removed->GetType());

    RecordingHost::Messages messages{ProductMsg::Create(kept), ProductMsg::Create(removed),
                                     EndProductsMsg::Create()};
    std::ranges::copy(farm.host.Take(mirror), std::back_inserter(messages));
    BecomeEmptyMirror(farm, messages);
    farm->role = Role::Searching;
    job.reset(); // the mirror's jobs are those that it has stored
    StartNewTerm();
    EXPECT_THAT(ProductManager::ListUsableProducts(), ElementsAre(kept->GetType()));
}

TEST_F(ProductStore, AMirrorThatStillDeletesAProductsLastJobRemovesTheProductToo)
{
    farm.Restart(Role::Mirror);
    const UID type = InstallProduct();
    farm.Receive(nullptr, EndProductsMsg::Create());
    auto job = JobFactory::CreateJob(type);
    farm.Receive(nullptr, RemoveProductMsg::Create(type));
    farm.Receive(nullptr, MasterRemovedProductsMsg::Create(set<UID>()));

    job.reset();
    farm->role = Role::Searching;
    StartNewTerm();
    EXPECT_THAT(ProductManager::ListUsableProducts(), testing::IsEmpty());
}

TEST_F(ProductStore, WarnsOfParametersThatTheStoredProductsLack)
{
    const auto product = NewProduct("Renderer");
    JobFactory::InstallProduct(product);
    farm->Flush();

    AddRow(*product, {.name = "Denoiser"});
    Receiver module;
    InstallDefaultProductsEvt::AddHandler(&module,
                                          [&](Event&) { JobFactory::InstallProduct(product); });
    Reload();
    module.DisconnectAll();
    EXPECT_THAT(Logged(),
                testing::HasSubstr("'Renderer' lacks parameters of this version: Denoiser."));
}

TEST_F(ProductStore, SavesInstallationsAndRemovals)
{
    const UID kept = InstallProduct(k_RowsWithHelp), removed = InstallProduct();
    ProductManager::RemoveProduct(removed);
    EXPECT_THAT(Reload(), ElementsAre(kept));

    File::Delete(farm.directory / "Products.db");
    Reload();
    farm->Flush();
    EXPECT_FALSE(File::Exists(farm.directory / "Products.db")) << "the load wrote the file";
}

TEST_F(ProductStore, AMirrorSavesOnlyCompleteLists)
{
    const UID old = InstallProduct();
    const auto sent = NewProduct();
    const auto receiveProduct = [&] {
        farm.Restart(Role::Mirror);
        ProductManager::ResetProducts();
        farm.Receive(nullptr, ProductMsg::Create(sent));
    };

    receiveProduct();
    EXPECT_THAT(Reload(), ElementsAre(old));

    receiveProduct();
    farm.Receive(nullptr, EndProductsMsg::Create());
    EXPECT_THAT(Reload(), ElementsAre(sent->GetType()));
}

}
}
