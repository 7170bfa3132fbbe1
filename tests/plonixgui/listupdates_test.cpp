#include <random>

#include <wx/frame.h>
#include <wx/sizer.h>

#include <plonix/dispatchmessages.h>
#include <plonix/poolmessages.h>

#include "clientfarm.h"
#include "lists/enginelistctrl.h"
#include "lists/joblistctrl.h"
#include "lists/worklistctrl.h"
#include "support/gui.h"

using namespace plonix;
using namespace testing;

namespace {

/// What the user sees of a list.
struct Content {
    explicit Content(const ListCtrlBase& list) : selection(list.GetSelectedIDs())
    {
        for (int row = 0; row < list.GetItemCount(); row++)
            rows.push_back(list.GetID(row));
    }
    bool operator==(const Content&) const = default;

    vector<UID> rows;
    set<UID> selection;
};

/// Visible lists of a farm that changes at random.
class ListUpdates : public test::ClientFarm {
protected:
    void SetUp() override
    {
        if (!wxTheApp)
            test::StartGui(new wxApp);
        EndRefresh();
        m_Frame = new wxFrame(nullptr, wxID_ANY, "Lists", wxDefaultPosition, wxSize(1200, 900));
        m_Lists = {new JobListCtrl(m_Frame, 2690,
                                   [](const JobInfo& job) { return job.GetJob()->Priority() < 7; }),
                   new EngineListCtrl(m_Frame, 2590, {}),
                   new WorkListCtrl(m_Frame, 2790, [](const WorkInfo& work) {
                       return work.job->GetJob()->Priority() != 3 && work.engine->Enabled();
                   })};
        auto* const sizer = new wxBoxSizer(wxVERTICAL);
        for (ListCtrlBase* const list : m_Lists)
            sizer->Add(list, wxSizerFlags(1).Expand());
        m_Frame->SetSizer(sizer);
        m_Frame->Show();
    }

    void TearDown() override { delete m_Frame; }

    int Number(int end) { return static_cast<int>(m_Random() % end); }
    String Digit() { return std::to_string(Number(10)); }

    template <class Record>
    const Record& Any(const vector<Record>& records)
    {
        return records[Number(static_cast<int>(records.size()))];
    }

    void ReceiveAnything()
    {
        const vector<std::shared_ptr<JobInfo>> jobs = JobList::GetAllJobInfos();
        const vector<std::shared_ptr<const Engine>> engines = EngineList::GetSharedEngines();
        const vector<WorkList::Work> units = WorkList::GetAllWork();
        if (jobs.size() < 5) {
            AddJob({{p_Name, Digit()}, {p_Priority, Digit()}, {p_Pool, Any(m_Pools).ToString()}});
            return;
        }
        if (engines.size() < 3) {
            AddEngine(Digit());
            return;
        }
        const UID job = Any(jobs)->ID();
        const UID engine = Any(engines)->ID();
        switch (Number(14)) {
        case 0:
        case 1: AddJob({{p_Name, Digit()}, {p_Priority, Digit()}}); break;
        case 2: Receive(DeleteJobMsg::Create(job)); break;
        case 3: SetParameter(job, p_Name, Digit()); break;
        case 4: SetParameter(job, p_Priority, Digit()); break;
        case 5: SetParameter(job, p_Status, std::to_string(Number(9) - 1)); break;
        case 6: ChangeEngine(engine); break;
        case 7: RemoveEngine(engine); break;
        case 8: RenamePool(); break;
        case 9: Receive(ResetJobFailuresMsg::Create(job)); break;
        case 10:
            if (!units.empty())
                FinishUnit(Any(units)->work->ID());
            break;
        default: StartUnit(*JobList::FindJobInfo(job), *EngineList::FindEngine(engine), Digit());
        }
    }

    void ChangeEngine(const UID& id)
    {
        Engine engine(*EngineList::FindEngine(id));
        engine.SetName(Digit());
        engine.SetEnabled(Number(3) > 0);
        Receive(EngineMsg::Create(engine));
    }

    static void RemoveEngine(const UID& id) { Receive(RemoveEngineMsg::Create(id)); }

    void RenamePool()
    {
        const auto message = PoolMsg::Create();
        message->m_Pools = {{Any(m_Pools), Digit()}};
        Receive(message);
    }

    void FinishUnit(const UID& unit)
    {
        const int status = Number(2) ? JobStatus::Complete : JobStatus::Unsuccessful;
        Receive(FinishedWorkMsg::Create(unit, status));
    }

    std::mt19937 m_Random;
    const vector<UID> m_Pools{UID(true), UID(true), UID(true)};
    vector<ListCtrlBase*> m_Lists;

private:
    wxFrame* m_Frame = nullptr;
};

TEST_F(ListUpdates, EqualACompleteRefillAfterAnyMessages)
{
    for (unsigned seed = 1; seed <= 10; seed++) {
        m_Random.seed(seed);
        for (ListCtrlBase* const list : m_Lists) {
            for (int i = 0; i < 3; i++)
                list->SortBy(Number(list->GetColumnCount()));
        }
        for (int step = 0; step < 60; step++) {
            for (ListCtrlBase* const list : m_Lists) {
                set<UID> selection;
                for (int row = 0; row < list->GetItemCount(); row++) {
                    if (Number(3) == 0)
                        selection.insert(list->GetID(row));
                }
                list->SetSelection(selection);
            }
            for (int i = Number(12); i >= 0; i--)
                ReceiveAnything();

            for (ListCtrlBase* const list : m_Lists) {
                if (Number(3) == 0)
                    list->SortBy(Number(list->GetColumnCount()));
                list->ShowChanges();
                const Content updated(*list);
                list->Refill();
                ASSERT_EQ(updated, Content(*list))
                    << "list " << list->GetId() << ", seed " << seed << ", step " << step;
            }
        }
    }
}

} // namespace
