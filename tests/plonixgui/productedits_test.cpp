#include <plonix/product.h>
#include <plonix/productmessages.h>

#include "clientfarm.h"
#include "products/productedits.h"

using namespace plonix;
using namespace testing;

namespace {

class ProductEditsTest : public test::ClientFarm {
protected:
    std::shared_ptr<Product> Edit(const UID& id)
    {
        std::shared_ptr<Product> product = m_Edits.Edit(id);
        EXPECT_TRUE(product);
        return product;
    }

    const UID m_First = test::InstallProduct({}, "Same Name");
    const UID m_Second = test::InstallProduct({}, "Same Name");
    ProductEdits m_Edits;
};

TEST_F(ProductEditsTest, SendOnlyWhatWasChanged)
{
    Edit(m_First);
    EXPECT_FALSE(m_Edits.HasChanges()) << "the user would have to confirm that nothing is sent";
    Edit(m_Second)->SetName("Other Name");
    EXPECT_TRUE(m_Edits.HasChanges());
    m_Edits.Remove(UID("11111111-1111-1111-1111-111111111111"));
    DiscardSent();
    m_Edits.Send();
    const auto sent = TakeSent<ProductMsg>();
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_EQ(sent[0]->m_Product->GetType(), m_Second);
    EXPECT_EQ(sent[0]->m_Product->Name(), "Other Name");
    EXPECT_EQ(JobFactory::GetProduct(m_Second)->Name(), "Same Name");
}

TEST_F(ProductEditsTest, ShowWhatOthersHaveChangedSinceTheLastLook)
{
    Edit(m_First);
    Edit(m_Second)->SetName("Edited Here");
    for (const UID& id : {m_First, m_Second}) {
        const auto changed = JobFactory::GetProduct(id)->DeepCopy();
        changed->SetName("Edited Elsewhere");
        JobFactory::InstallProduct(changed);
    }
    EXPECT_EQ(Edit(m_First)->Name(), "Edited Elsewhere");
    EXPECT_EQ(Edit(m_Second)->Name(), "Edited Here");

    Edit(m_First)->SetName("Edited Later");
    EXPECT_THAT(m_Edits.ListOverwritten(), ElementsAre("Edited Here"));
}

TEST_F(ProductEditsTest, ListBothProductsWithTheSameNameUntilOneIsRemoved)
{
    const auto listed = [this] {
        vector<UID> ids;
        for (const ProductEdits::Entry& entry : m_Edits.List())
            ids.push_back(entry.id);
        return ids;
    };
    EXPECT_THAT(listed(), IsSupersetOf({m_First, m_Second}));
    m_Edits.Remove(m_First);
    EXPECT_THAT(listed(), AllOf(Contains(m_Second), Not(Contains(m_First))));
    DiscardSent();
    m_Edits.Send();
    const auto sent = TakeSent<RemoveProductMsg>();
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_EQ(sent[0]->m_ID, m_First);
}

TEST_F(ProductEditsTest, ListTheRemovedProductsThatStillHaveJobs)
{
    AddJob();
    m_Edits.Remove(m_First);
    EXPECT_THAT(m_Edits.ListRemovedInUse(), IsEmpty());
    m_Edits.Remove(m_Type);
    EXPECT_THAT(m_Edits.ListRemovedInUse(), ElementsAre(JobFactory::GetProduct(m_Type)->Name()));
}

TEST_F(ProductEditsTest, RefuseTwoParametersWithTheSameName)
{
    for (const char* name : {"Parameter", ""}) {
        SCOPED_TRACE(name);
        ProductEdits edits;
        const auto product = edits.Edit(m_First);
        EXPECT_FALSE(edits.FindConflict());
        for (int i = 0; i < 2; i++)
            product->NewParam(Parameter::Text).SetName(name);
        const auto conflict = edits.FindConflict();
        ASSERT_TRUE(conflict);
        EXPECT_EQ(conflict->parameter, name);
        product->DeleteParam(product->GetParamCount() - 1);
        EXPECT_FALSE(edits.FindConflict());
    }
}

}
