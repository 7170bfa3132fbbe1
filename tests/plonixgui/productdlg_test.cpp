#include <wx/weakref.h>

#include <plonix/product.h>
#include <plonix/productevents.h>
#include <plonix/productmessages.h>
#include <wx/wxpchoice.h>
#include <wx/wxpstring.h>

#include "findwindow.h"
#include "products/productdlg.h"
#include "support/gui.h"
#include "testfarm.h"

using namespace plonix;
using namespace testing;
using test::FindIn;
using test::Press;
using test::Select;

namespace {

class OtherJob : public test::TestJob {};

class ProductEditor : public test::ClientFarm {
protected:
    void SetUp() override
    {
        if (!wxTheApp)
            test::StartGui(new wxApp);
        const auto product = test::NewProduct("Edited");
        for (const char* name : {"First", "Second"})
            product->NewParam(Parameter::Text).SetName(name);
        product->SetAutoDetectStrings({{"Rule 1", {{"First", "1"}}}, {"Rule 2", {{"First", "2"}}}});
        JobFactory::InstallProduct(product);
        m_Dialog = new ProductDlg(nullptr);
        Select(*m_Dialog, "Edited");
        DiscardSent();
    }

    void TearDown() override { m_Dialog->Destroy(); }

    void ChooseClass(const wxString& name)
    {
        EXPECT_TRUE(FindIn(*m_Dialog, [&](wxWindow& window) {
            auto* const choice = dynamic_cast<wxpChoice*>(&window);
            if (!choice || choice->FindString(name) < 0)
                return false;
            choice->SetSelection(choice->FindString(name));
            wxCommandEvent event(wxEVT_COMBOBOX, choice->GetId());
            event.SetEventObject(choice);
            return choice->ProcessWindowEvent(event);
        }));
    }

    /// Presses OK, and returns the product as it was sent. Null if it was not.
    std::shared_ptr<const Product> Send()
    {
        const test::CountedMessages messages;
        Press(*m_Dialog, "OK");
        const auto sent = TakeSent<ProductMsg>();
        return sent.empty() ? nullptr : sent[0]->m_Product;
    }

    const String m_OtherClass = test::NewProduct<OtherJob>()->Class();
    wxWeakRef<ProductDlg> m_Dialog;
};

// A button is disabled a moment after a press, so a quick second one still arrives.

TEST_F(ProductEditor, DeletesOneProductIfTheButtonIsPressedTwice)
{
    for (int i = 0; i < 2; i++)
        Press(*m_Dialog, "Delete");
    const test::CountedMessages messages;
    Press(*m_Dialog, "OK");
    EXPECT_EQ(TakeSent<RemoveProductMsg>().size(), 1u);
}

TEST_F(ProductEditor, DeletesOneParameterIfTheButtonIsPressedTwice)
{
    Press(*m_Dialog, "Configure > ");
    Select(*m_Dialog, "First");
    for (int i = 0; i < 2; i++)
        Press(*m_Dialog, "Delete");
    const auto product = Send();
    ASSERT_TRUE(product);
    EXPECT_FALSE(product->GetParam("First"));
    EXPECT_TRUE(product->GetParam("Second"));
}

TEST_F(ProductEditor, DeletesOneRuleIfTheButtonIsPressedTwice)
{
    Select(*m_Dialog, "Rule 1");
    for (int i = 0; i < 2; i++) {
        FindIn(*m_Dialog, [](wxWindow& window) { // there is such a button below each list
            wxCommandEvent event(wxEVT_BUTTON, window.GetId());
            event.SetEventObject(&window);
            if (window.GetLabel() == " - ")
                window.ProcessWindowEvent(event);
            return false;
        });
    }
    const auto product = Send();
    ASSERT_TRUE(product);
    EXPECT_THAT(product->GetAutoDetectStrings(), ElementsAre(Key("Rule 2")));
}

TEST_F(ProductEditor, IgnoresProductsThatOthersHaveRemoved)
{
    const UID removed = test::InstallProduct({}, "Removed");
    Press(*m_Dialog, "New"); // lists it
    Receive(RemoveProductMsg::Create(removed));
    Select(*m_Dialog, "Removed");
    Press(*m_Dialog, "Copy");
    Press(*m_Dialog, "Delete");
    EXPECT_FALSE(Send());
}

TEST_F(ProductEditor, KeepsTheParametersUnlessTheUserAcceptsAnotherClass)
{
    Receiver modules;
    CreateDefaultProductEvt::AddHandler(
        &modules, [](auto& event) { event.product = test::NewProduct<OtherJob>(); });
    {
        test::CountedMessages messages;
        ChooseClass(ToWx(test::NewProduct()->Class()));
        EXPECT_EQ(messages.count, 0) << "the product has this class";
        messages.answer = wxID_CANCEL;
        ChooseClass(ToWx(m_OtherClass));
        EXPECT_EQ(messages.count, 1);
    }
    EXPECT_FALSE(Send()) << "the product was changed";
}

}
