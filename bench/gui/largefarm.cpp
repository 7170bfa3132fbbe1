#include <wx/frame.h>
#include <wx/listbase.h>
#include <wx/menu.h>
#include <wx/wxplonixframe.h>
#include <wx/wxpmenu.h>

#include <plonix/distributornames.h>
#include <plonix/modules.h>
#include <plonix/productevents.h>
#include <plonixlib/testjobs.h>
#include <support/gui.h>
#include <support/sandbox.h>
#include <zelk/application.h>
#include <zelk/format.h>

#include "farm/engineinfo.h"
#include "farm/enginelist.h"
#include "farm/jobinfo.h"
#include "farm/joblist.h"
#include "farm/worklist.h"
#include "gui/events.h"
#include "lists/enginelistctrl.h"
#include "lists/joblistctrl.h"
#include "menus/menubuilder.h"
#include "settings/enginedlg.h"
#include "views/viewfilter.h"

// The longest event while a user works with the lists and the menus of a farm with 50,000 jobs, 1,200
// engines and 5,000 running units. Needs no display of its own: build/farm/bench/largefarm_bench

namespace {

using namespace plonix;
using namespace bench;

constexpr int k_Jobs = 50'000;
constexpr int k_Engines = 1'200;
constexpr int k_Units = 5'000;

/// Returns a job as the client receives it.
std::shared_ptr<Job> NewJob(int number)
{
    constexpr const char* k_Names[] = {"%08d_comp", "crowd_%08d", "fx_%08d", "light_%08d"};
    constexpr const char* k_Creators[] = {"anna", "ben", "carla", "dora", "emil"};

    const int random = number * 7919 % 99'991;
    const auto job = JobFactory::CreateJob(k_GenericScriptType);
    const OptionMap values = {
        {p_Name, SFormat(k_Names[random % std::size(k_Names)], random)},
        {p_Creator, k_Creators[random % std::size(k_Creators)]},
        {p_Priority, std::to_string(random % 100)},
        {p_Status, std::to_string(number % 10 ? JobStatus::Complete : JobStatus::Pending)},
        {p_Range, "1-100"},
        {p_PacketSize, "1"},
        {p_CPUs, "1"},
        {"Command", "true"},
    };
    job->Merge(PlonixObject({job->ID(), UID::Null, Values(values)}));
    return job;
}

void FillFarm()
{
    for (int i = 0; i < k_Jobs; i++)
        JobList::InsertJob(NewJob(i), /*withStatus=*/true);
    for (int i = 0; i < k_Engines; i++) {
        Engine engine;
        engine.SetID(UID(/*generate=*/true));
        engine.SetName(SFormat("node-%04d", i));
        engine.SetStatus(Engine::k_Online);
        EngineList::InsertEngine(engine);
    }

    const vector<std::shared_ptr<JobInfo>> jobs = JobList::GetAllJobInfos();
    int unit = 0;
    while (unit < k_Units) {
        for (const auto& [id, engine] : EngineList::GetAllEngines()) {
            const std::shared_ptr<JobInfo>& job = jobs[unit++ % 100];
            WorkList::InsertWork(job, test::NewUnit(*job->GetJob()), engine);
        }
    }
}

set<UID> AllRows(const ListCtrlBase& list)
{
    set<UID> ids;
    for (int row = 0; row < list.GetItemCount(); row++)
        ids.insert(list.GetID(row));
    return ids;
}

/// Opens a menu as GTK does, and asks which of its commands are enabled.
void OpenMenu(wxMenu& menu)
{
    dynamic_cast<wxpMenu&>(menu).OnOpening();
    for (const wxMenuItem* const item : menu.GetMenuItems()) {
        const MenuRow* const row = FindCommand(item->GetId());
        if (row && row->enabled)
            row->enabled();
    }
}

void MeasureLists(wxFrame& frame)
{
    ViewFilter filter;
    const auto filterJob = [&filter](const JobInfo& job) { return filter.Passes(job); };
    auto* const jobs = new JobListCtrl(&frame, 2600, filterJob);
    frame.SendSizeEvent();
    HandleEvents(std::chrono::milliseconds(500));

    for (int column = 0; column < jobs->GetColumnCount(); column++) {
        const String title = jobs->GetColumnName(column);
        Report("sort by " + title, [&] { jobs->SortBy(column); });
        Report("  in reverse", [&] { jobs->SortBy(column); });
    }
    for (const char* const text : {"comp", "", "creator: anna", "priority > 50", ""}) {
        Report(SFormat("filter \"%s\"", text), [&] {
            filter = ViewFilter(text);
            jobs->Refilter();
        });
    }
    Report("read all jobs again", [&] { jobs->Refill(); });
    Report("select all jobs", [&] { jobs->SetSelection(AllRows(*jobs)); });
}

void MeasureMenus(wxFrame& frame)
{
    auto* const bar = new wxMenuBar;
    BuildMenuBar(*bar, {.connected = true});
    frame.SetMenuBar(bar);
    for (size_t i = 0; i < bar->GetMenuCount(); i++) {
        const wxString title = bar->GetMenuLabelText(i);
        Report("open the menu " + title.utf8_string(), [&] { OpenMenu(*bar->GetMenu(i)); });
    }
    Report("increase the priority", [] { RunCommand(12010); });
    Report("pause the jobs", [] { RunCommand(12012); });
}

void MeasureEngineWindow(wxFrame& frame)
{
    auto* const engines = new EngineListCtrl(&frame, 2500, {});
    engines->SetSelection(AllRows(*engines));
    Report("open the engine window", [] { EngineDlg::Open(EngineDlg::k_Settings); });
}

}

int main(int, char** argv)
{
    test::EnterSandbox(argv);
    const test::FakeProgram program;
    test::StartGui(new wxApp);
    InstallJobClasses();
    InstallDefaultProductsEvt().Trigger();
    FillFarm();

    auto* const frame = new wxPlonixFrame("Main window", wxDefaultPosition, {1280, 900});
    frame->Show();
    MeasureLists(*frame);
    MeasureMenus(*frame);
    MeasureEngineWindow(*frame);
    zelk::EndProgram(0);
}
