#include <plonix/product.h>
#include <plonix/productevents.h>
#include <plonix/productmessages.h>
#include <wx/wxpchoice.h>
#include <wx/wxpstring.h>

#include "clientfarm.h"
#include "findwindow.h"
#include "products/productdlg.h"
#include "support/gui.h"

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
        product->AddAlias("ed");
        JobFactory::InstallProduct(product);
        m_Dialog = new ProductDlg(nullptr);
        Select(*m_Dialog, "Edited");
        DiscardSent();
    }

    void TearDown() override { m_Dialog->Destroy(); }

    /// Returns the class that is shown afterwards.
    String ChooseClass(const String& name)
    {
        String shown;
        FindIn(*m_Dialog, [&](wxWindow& window) {
            auto* const choice = dynamic_cast<wxpChoice*>(&window);
            if (!choice || choice->FindString(ToWx(name)) < 0)
                return false;
            choice->SetSelection(choice->FindString(ToWx(name)));
            wxCommandEvent event(wxEVT_COMBOBOX, choice->GetId());
            event.SetEventObject(choice);
            choice->ProcessWindowEvent(event);
            shown = FromWx(choice->GetStringSelection());
            return true;
        });
        return shown;
    }

    bool Lists(const wxString& entry)
    {
        return FindIn(*m_Dialog, [&](wxWindow& window) {
            auto* const list = dynamic_cast<wxpListBox*>(&window);
            return list && list->FindString(entry) >= 0;
        });
    }

    const String m_Class = test::NewProduct()->Class();
    const String m_OtherClass = test::NewProduct<OtherJob>()->Class();
    ProductDlg* m_Dialog = nullptr;
};

// A button is disabled a moment after a press, so a quick second one still arrives.

TEST_F(ProductEditor, DeletesOneProductIfTheButtonIsPressedTwice)
{
    for (int i = 0; i < 2; i++)
        Press(*m_Dialog, "Delete");
    EXPECT_FALSE(Lists("Edited"));
    EXPECT_TRUE(Lists("Test Product"));
}

TEST_F(ProductEditor, DeletesOneParameterIfTheButtonIsPressedTwice)
{
    Press(*m_Dialog, "Configure > ");
    Select(*m_Dialog, "First");
    for (int i = 0; i < 2; i++)
        Press(*m_Dialog, "Delete");
    EXPECT_FALSE(Lists("First"));
    EXPECT_TRUE(Lists("Second"));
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
    EXPECT_FALSE(Lists("Rule 1"));
    EXPECT_TRUE(Lists("Rule 2"));
}

TEST_F(ProductEditor, LeavesTheAliasesToTheCopiedProduct)
{
    EXPECT_TRUE(Lists("ed"));
    Press(*m_Dialog, "Copy");
    EXPECT_TRUE(Lists("Edited - Copy"));
    EXPECT_FALSE(Lists("ed"));
}

TEST_F(ProductEditor, ListsTheProductsThatTheMasterHas)
{
    const UID product = test::InstallProduct({}, "Added");
    Receive(EndProductsMsg::Create());
    EXPECT_TRUE(Lists("Added"));
    EXPECT_TRUE(Lists("Rule 1")) << "the selected product is no longer shown";

    Receive(RemoveProductMsg::Create(product));
    Select(*m_Dialog, "Added");
    Press(*m_Dialog, "Copy");
    Press(*m_Dialog, "Delete");
    EXPECT_FALSE(Lists("Added - Copy"));
}

TEST_F(ProductEditor, KeepsTheParametersUnlessTheUserAcceptsAnotherClass)
{
    Receiver modules;
    CreateDefaultProductEvt::AddHandler(
        &modules, [](auto& event) { event.product = test::NewProduct<OtherJob>(); });
    test::CountedMessages messages;
    EXPECT_EQ(ChooseClass(m_Class), m_Class);
    EXPECT_EQ(messages.count, 0) << "the product has this class";
    messages.answer = wxID_CANCEL;
    EXPECT_EQ(ChooseClass(m_OtherClass), m_Class);
    EXPECT_EQ(messages.count, 1);
    Press(*m_Dialog, "Configure > ");
    EXPECT_TRUE(Lists("First"));
}

TEST_F(ProductEditor, KeepsTheClassIfTheOtherOneHasNoDefaultProduct)
{
    Receiver modules;
    CreateDefaultProductEvt::AddHandler(
        &modules, [](auto&) { Exception::Throw("Module", "Create", Err::BadArgument, "type"); });
    const test::CountedMessages messages;
    EXPECT_EQ(ChooseClass(m_OtherClass), m_Class);
    EXPECT_EQ(messages.count, 2) << "the user accepted, but was not told why nothing happened";
}

}
