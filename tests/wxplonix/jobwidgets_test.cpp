#include <wx/frame.h>

#include <plonix/command.h>
#include <plonix/plonixapp.h>
#include <wx/jobcommandmenu.h>
#include <wx/jobselector.h>
#include <wx/productchoice.h>
#include <wx/wxpstring.h>

#include "plonixlib/testjobs.h"
#include "support/gui.h"

using namespace plonix;
using testing::ElementsAre;

namespace {

class JobWidgets : public test::Gui {
protected:
    void SetUp() override
    {
        Gui::SetUp();
        m_Frame = new wxFrame(nullptr, wxID_ANY, "Widgets");
    }

    static vector<std::string> Entries(const wxpChoice& choice)
    {
        vector<std::string> entries;
        for (const wxString& entry : choice.GetStrings())
            entries.push_back(FromWx(entry));
        return entries;
    }

    wxFrame* m_Frame = nullptr;
};

class CommandJob : public test::TestJob {
public:
    bool ProcessCommand(const String& command, void* data) override
    {
        processed.push_back(command + "/" + static_cast<const char*>(data));
        return true;
    }

    vector<std::string> processed;
};

vector<std::string> Labels(const wxMenu& menu)
{
    vector<std::string> labels;
    for (const wxMenuItem* item : menu.GetMenuItems()) {
        labels.push_back(item->IsSeparator() ? "-" : FromWx(item->GetItemLabelText()));
        if (!item->IsEnabled())
            labels.back() += " (disabled)";
    }
    return labels;
}

TEST_F(JobWidgets, CommandMenuOffersAndRunsTheCommandsOfTheProduct)
{
    Command::InstallSubMenuItemizer(
        "Frames", [](const String&, const Job&) { return String("Frame 1;DISABLED:Frame 2"); });
    const auto product = test::NewProduct<CommandJob>();
    const auto add = [&](const char* name, int flags, const char* itemizer = "") {
        const auto command = product->AddCommand(flags);
        command->SetName(name);
        command->SetItemizer(itemizer);
    };
    add("Save & Close", Command::ForParent);
    add("Only for work", Command::ForChild);
    add("", Command::ForParent | Command::Separator);
    add("DISABLED:Stop", Command::ForParent);
    add("Show", Command::ForParent, "Frames");
    JobFactory::InstallProduct(product);
    const auto job = std::static_pointer_cast<CommandJob>(test::NewJob(product->GetType()));

    JobCommandMenu menu;
    menu.Append(wxID_ANY, "Own item");
    menu.Fill(job, Command::ForParent);
    EXPECT_THAT(Labels(menu),
                ElementsAre("Own item", "-", "Save & Close", "-", "Stop (disabled)", "Show"));
    const wxMenu& frames = *menu.FindItemByPosition(5)->GetSubMenu();
    EXPECT_THAT(Labels(frames), ElementsAre("Frame 1", "Frame 2 (disabled)"));

    const int save = menu.FindItemByPosition(2)->GetId();
    EXPECT_TRUE(menu.TryCommand(save));
    EXPECT_TRUE(menu.TryCommand(frames.FindItemByPosition(0)->GetId()));
    EXPECT_FALSE(menu.TryCommand(menu.FindItemByPosition(0)->GetId()));
    EXPECT_THAT(job->processed, ElementsAre("Save & Close/", "Show/Frame 1"));

    JobCommandMenu other;
    other.Fill(job, Command::ForParent);
    EXPECT_EQ(other.FindItemByPosition(0)->GetId(), save) << "IDs are not used up";
    menu.Fill(nullptr, Command::ForParent);
    EXPECT_THAT(Labels(menu), ElementsAre("Own item"));
    EXPECT_FALSE(menu.TryCommand(save));
}

struct Farm : AppQueries {
    std::shared_ptr<Job> GetJobByID(const UID& id) const override
    {
        const auto found = jobs.find(id);
        return found == jobs.end() ? nullptr : found->second;
    }
    vector<UID> GetAllJobs() const override
    {
        vector<UID> ids{UID(/*generate=*/true)}; // a job that has just been deleted
        for (const auto& [id, job] : jobs)
            ids.push_back(id);
        return ids;
    }

    map<UID, std::shared_ptr<Job>> jobs;
};

TEST_F(JobWidgets, JobSelectorListsTheOtherUnfinishedJobs)
{
    const UID type = test::InstallProduct();
    Farm farm;
    map<std::string, UID> ids;
    for (const char* name : {"b", "A", "c", "edited", "finished"}) {
        const auto job = test::NewJob(type, {{"Name", name}});
        ids[name] = job->ID();
        farm.jobs[job->ID()] = job;
    }
    farm.jobs[ids["finished"]]->SetStatus(JobStatus::Complete);
    const AppQueries::Registration registration(farm);

    JobSelector selector(m_Frame, wxID_ANY);
    selector.Fill(ids["edited"]);
    EXPECT_THAT(Entries(selector), ElementsAre("None", "A", "b", "c"));
    EXPECT_EQ(selector.GetSelectedJob(), UID::Null);
    selector.SelectJob(ids["b"]);
    selector.SelectJob(ids["finished"]);
    EXPECT_EQ(selector.GetSelectedJob(), ids["b"]);
}

TEST_F(JobWidgets, ProductChoiceOmitsHiddenProducts)
{
    for (const UID& product : JobFactory::ListProducts())
        PlonixApp::GetOptions().SetValue("Hide Products", product.ToString(), true);
    const UID second = test::InstallProduct({}, "second");
    const UID first = test::InstallProduct({}, "First");

    ProductChoice choice(m_Frame, wxID_ANY);
    EXPECT_THAT(Entries(choice), ElementsAre("First", "second"));
    EXPECT_EQ(choice.GetSelectedProduct(), first);

    vector<std::string> events;
    choice.Bind(wxEVT_COMBOBOX,
                [&](wxCommandEvent& event) { events.push_back(FromWx(event.GetString())); });
    choice.SetSelectedProduct(second);
    choice.SetSelectedProduct(UID(/*generate=*/true));
    EXPECT_EQ(choice.GetSelectedProduct(), second);
    EXPECT_THAT(events, ElementsAre("second"));
}

}
