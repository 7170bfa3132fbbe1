#include <wx/textctrl.h>

#include <plonix/archivemessages.h>

#include "clientfarm.h"
#include "findwindow.h"
#include "jobs/zjobdlg.h"
#include "lists/zjoblistctrl.h"
#include "support/gui.h"

using namespace plonix;
using namespace testing;
using test::FindIn;
using test::Press;

namespace {

class ArchivedJobs : public test::ClientFarm {
protected:
    void SetUp() override
    {
        if (!wxTheApp)
            test::StartGui(new wxApp);
        m_Dialog = new ZjobDlg;
        FindIn(*m_Dialog, [this](wxWindow& window) {
            m_List = dynamic_cast<ZjobListCtrl*>(&window);
            return m_List != nullptr;
        });
        ASSERT_TRUE(m_List);
    }

    void TearDown() override { delete m_Dialog; }

    static void Send(std::initializer_list<const char*> names)
    {
        Receive(ZjobsStartMsg::Create());
        for (const char* name : names) {
            const auto job = ZjobsMsg::Create();
            job->m_ID = UID(/*generate=*/true);
            job->m_Name = name;
            Receive(job);
        }
        Receive(ZjobsEndMsg::Create());
    }

    void Filter(const wxString& words)
    {
        EXPECT_TRUE(FindIn(*m_Dialog, [&](wxWindow& window) {
            auto* const text = dynamic_cast<wxTextCtrl*>(&window);
            if (text)
                text->SetValue(words);
            return text != nullptr;
        }));
    }

    bool Shows(const vector<String>& names)
    {
        return test::PumpUntil([&] {
            vector<String> shown;
            for (int row = 0; row < m_List->GetItemCount(); row++)
                shown.push_back(m_List->GetDisplayText(row, 0));
            return shown == names;
        });
    }

    ZjobDlg* m_Dialog = nullptr;
    ZjobListCtrl* m_List = nullptr;
    test::CountedMessages m_Messages;
};

TEST_F(ArchivedJobs, StayAwayAfterTheyWereRemoved)
{
    Send({"a1", "a2", "b"});
    ASSERT_TRUE(Shows({"a1", "a2", "b"}));
    m_List->Select(0);
    DiscardSent();
    Press(*m_Dialog, "Remove Archive");
    EXPECT_EQ(TakeSent<DeleteZjobMsg>().size(), 1u);
    Filter("a");
    EXPECT_TRUE(Shows({"a2"}));

    Press(*m_Dialog, "Refresh List");
    Send({"a3", "c"});
    EXPECT_TRUE(Shows({"a3"}));
    Filter("");
    EXPECT_TRUE(Shows({"a3", "c"}));
}

TEST_F(ArchivedJobs, AreAskedForAgainWithoutAQuestionOnceTheConnectionIsLost)
{
    ASSERT_FALSE(Messenger::IsConnected());
    Receive(ZjobsStartMsg::Create());
    Press(*m_Dialog, "Refresh List");
    EXPECT_EQ(m_Messages.count, 0) << "the master is no longer sending data";
    Send({"a"});
    EXPECT_TRUE(Shows({"a"}));
}

}
