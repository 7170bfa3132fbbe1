#include <gmock/gmock.h>
#include <plonix/help.h>
#include <plonix/jobfactory.h>
#include <plonix/product.h>
#include <plonix/productdatabase.h>
#include <plonix/productevents.h>
#include <zelk/filestream.h>

#include "support/application.h"
#include "support/files.h"
#include "support/mutate.h"
#include "support/print.h"
#include "support/sandbox.h"

using namespace plonix;
using namespace testing;

namespace {

constexpr UID k_FirstStored("aaaaaaaa-0000-0000-0000-000000000001");
constexpr UID k_SecondStored("aaaaaaaa-0000-0000-0000-000000000002");

class ProductDatabaseTest : public Test {
protected:
    ProductDatabaseTest()
    {
        std::filesystem::remove_all(m_Directory);
        std::filesystem::create_directories(m_Directory);
        JobFactory::InstallClass("Stored", [](const UID&) { return nullptr; });
        InstallDefaultProductsEvt::AddHandler(&m_Receiver, [this](auto&) { ++m_DefaultRequests; });
    }

    ~ProductDatabaseTest() override
    {
        ProductManager::ResetProducts();
        DefaultHelpTexts::SetAll({});
    }

    /// Writes the database and returns its bytes.
    std::string Store(const vector<UID>& types) const
    {
        OutFile out(m_File);
        out.Put(k_PlonixVersion);
        out.Put(1U);
        out.Put("Some stored help");
        for (const UID& type : types) {
            Product product("Stored", type, /*standardParameters=*/false);
            product.NewParam(Parameter::Text).SetName("Scene");
            SSaveProduct(product, out);
        }
        out.Close();
        return test::Content(m_File);
    }

    const std::string m_Directory = test::Folder() + "/database";
    const std::string m_File = m_Directory + "/Products.db";
    int m_DefaultRequests = 0;
    Receiver m_Receiver;
};

}

TEST_F(ProductDatabaseTest, InstallsHelpAndProducts)
{
    Store({k_FirstStored, k_SecondStored});

    EXPECT_FALSE(SLoadProducts(m_File));
    EXPECT_THAT(JobFactory::ListProducts(), ElementsAre(k_FirstStored, k_SecondStored));
    EXPECT_THAT(SGetAllHelp(), Contains("Some stored help"));
    EXPECT_EQ(m_DefaultRequests, 0);
}

TEST_F(ProductDatabaseTest, ReadsAnOldFileWithoutAHeader)
{
    // Before 2022 the queue was an ID, and a product ended with its commands.
    OutFile out(m_File);
    out.Put(0x40150000U);
    out.Put(k_FirstStored);
    out.Put("Stored");
    out.Put(0x40150000U);
    for (const char* nameOrHelp : {"Old", "", ""})
        out.Put(nameOrHelp);
    out.Put(true);
    out.Put(UID::Null);
    for (int list = 0; list < 3; ++list)
        out.Put(0ULL);
    out.Close();

    EXPECT_FALSE(SLoadProducts(m_File));
    EXPECT_THAT(JobFactory::ListProducts(), ElementsAre(k_FirstStored));
}

TEST_F(ProductDatabaseTest, InstallsTheDefaultsIfThereAreNoProducts)
{
    EXPECT_TRUE(SLoadProducts(m_File));
    Store({});
    EXPECT_TRUE(SLoadProducts(m_File));

    EXPECT_EQ(m_DefaultRequests, 2);
    EXPECT_THAT(test::Entries(m_Directory), ElementsAre("Products.db"));
}

TEST_F(ProductDatabaseTest, PreservesADamagedFileBeforeTheMasterRewritesIt)
{
    const std::string intact = Store({k_FirstStored, k_SecondStored});
    const std::string damaged = intact.substr(0, intact.size() - 1);
    test::Fill(m_File, damaged);
    ProductInstalledEvt::AddHandler(&m_Receiver,
                                    [this](auto&) { test::Fill(m_File, "rewritten"); });

    EXPECT_TRUE(SLoadProducts(m_File));
    EXPECT_THAT(JobFactory::ListProducts(),
                AllOf(Contains(k_FirstStored), Not(Contains(k_SecondStored))));
    EXPECT_EQ(m_DefaultRequests, 1);

    EXPECT_TRUE(SLoadProducts(m_File));
    EXPECT_EQ(test::Content(m_Directory + "/invalid/Products.db"), damaged);
    EXPECT_EQ(test::Content(m_Directory + "/invalid/Products.db.2"), "rewritten");
}

TEST_F(ProductDatabaseTest, SurvivesDamageToTheHeader)
{
    // A file in place of the directory makes every backup fail, which must not stop the load.
    test::Fill(m_Directory + "/invalid", "");
    m_Receiver.DisconnectAll();
    test::Mutate(
        Store({}),
        [&](const std::string& bytes) {
            test::Fill(m_File, bytes);
            EXPECT_NO_THROW(SLoadProducts(m_File));
        },
        /*edits=*/200);
}

TEST_F(ProductDatabaseTest, ReportsAMissingTypeOncePerLogFile)
{
    Log::s_GlobalLog->SetFile(m_Directory + "/first.log", LogLevel::Warning);
    SLogMissingTypeID("first", k_FirstStored);
    SLogMissingTypeID("repeated", k_FirstStored);
    SLogMissingTypeID("other", k_SecondStored);
    EXPECT_THAT(
        test::Logged(),
        AllOf(HasSubstr("first: aaaaaaaa-"), Not(HasSubstr("repeated")), HasSubstr("other: ")));

    Log::s_GlobalLog->SetFile(test::Folder() + "/second.log");
    SLogMissingTypeID("again", k_FirstStored);
    EXPECT_THAT(test::Logged(), HasSubstr("again: "));
}
