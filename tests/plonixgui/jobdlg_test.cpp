#include <future>

#include <wx/button.h>
#include <wx/filedlg.h>
#include <wx/frame.h>
#include <wx/msgdlg.h>
#include <wx/productchoice.h>
#include <wx/uiaction.h>
#include <wx/weakref.h>
#include <wx/window.h>
#include <wx/wxpcheckbox.h>
#include <wx/wxpchecklistbox.h>
#include <wx/wxpcombobox.h>
#include <wx/wxplonixapp.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>

#include <plonix/clientmessages.h>
#include <plonix/jobfile.h>
#include <plonix/jobnames.h>
#include <plonix/jobstatus.h>
#include <plonix/mergenames.h>
#include <plonix/plonixapp.h>
#include <plonix/poolmessages.h>
#include <plonix/productmessages.h>
#include <plonix/rendernames.h>
#include <plonix/sequencedistributor.h>
#include <zelk/format.h>
#include <zelk/optionsfile.h>

#include "clientfarm.h"
#include "farm/mastersettings.h"
#include "farm/windows.h"
#include "findwindow.h"
#include "jobs/jobdlg.h"
#include "jobs/repeatdlg.h"
#include "jobs/repeatfile.h"
#include "plonixlib/distributedjobs.h"
#include "plonixlib/testmodules.h"
#include "properties/poolselector.h"
#include "properties/propertyeditor.h"
#include "properties/propertygrid.h"
#include "support/files.h"
#include "support/gui.h"
#include "support/input.h"
#include "support/sandbox.h"

using namespace plonix;
using namespace testing;
using test::FindIn;
using test::Press;
using test::Select;

namespace {

constexpr const char* k_Frames = "Frames";

/// Installs a product whose frames follow from its scene.
UID InstallSceneProduct(std::function<void(OptionMap& values)> readScene)
{
    struct SceneJob : test::TestJob {};
    // The window lists one product for each name.
    const UID type = test::InstallProduct<SceneJob>(
        std::array{ParameterRow{
                       .name = p_Scene, .type = Parameter::File, .flags = Parameter::JobParameter},
                   ParameterRow{.name = p_ImageFormat,
                                .type = Parameter::FileList,
                                .flags = Parameter::JobParameter},
                   ParameterRow{.name = p_Range, .flags = Parameter::JobParameter},
                   ParameterRow{.name = k_Frames, .flags = Parameter::JobParameter}},
        UID(/*generate=*/true).ToString());
    JobFactory::InstallClass(
        typeid(SceneJob).name(), [](const UID&) { return std::make_shared<SceneJob>(); },
        [readScene](const UID&, const String& edited, OptionMap& values) {
            if (edited == p_Scene)
                readScene(values);
        });
    return type;
}

/// Returns null if no value is being edited.
wxWindow* FindFocusedEditor()
{
    wxWindow* window = wxWindow::FindFocus();
    while (window && !dynamic_cast<PropertyEditor*>(window))
        window = window->GetParent();
    return window;
}

/// Chooses a file in the next file dialog, or accepts the one that the dialog selects at first.
struct FileChooser : wxModalDialogHook {
    explicit FileChooser(const wxString& file = {}) : file(file) { Register(); }
    int Enter(wxDialog* dialog) override
    {
        auto* const files = dynamic_cast<wxFileDialog*>(dialog);
        EXPECT_TRUE(files);
        if (!files)
            return wxID_OK;
        if (!file.empty())
            files->SetPath(file);
        timer.Bind(wxEVT_TIMER, [this, files](wxTimerEvent&) {
            if (files->GetPath().empty())
                return;
            timer.Stop();
            files->EndModal(wxID_OK);
        });
        timer.Start(1);
        return wxID_NONE;
    }
    const wxString file;
    wxTimer timer;
};

class JobWindows : public test::ClientFarm {
protected:
    void SetUp() override
    {
        if (!wxTheApp)
            test::StartGui(new wxApp);
        EndRefresh();
    }

    static void Type(wxWindow& dialog, const String& name, const String& value)
    {
        EXPECT_TRUE(FindIn(dialog, [&](wxWindow& window) {
            auto* const grid = dynamic_cast<PropertyGrid*>(&window);
            return grid && grid->SetParameter(name, value);
        })) << name;
    }

    /// Also tells the dialog, as the end of a real edit does.
    static void Edit(wxWindow& dialog, const String& name, const String& value)
    {
        EXPECT_TRUE(FindIn(dialog, [&](wxWindow& window) {
            auto* const grid = dynamic_cast<PropertyGrid*>(&window);
            if (!grid || !grid->SetParameter(name, value))
                return false;
            PropertyChangedEvent event(name, value, /*isEmptied=*/value.Empty());
            return grid->ProcessWindowEvent(event);
        }));
    }

    /// Returns a value as the window shows it, without what was typed into an open editor.
    static String GetShown(wxWindow& dialog, const String& name)
    {
        OptionMap values;
        FindIn(dialog, [&](wxWindow& window) {
            if (const auto* const grid = dynamic_cast<PropertyGrid*>(&window))
                grid->AddStoredValues(values);
            return false;
        });
        return values[name];
    }

    /// Opens the editor of a value.
    static void EditCell(wxWindow& dialog, const String& name)
    {
        EXPECT_TRUE(FindIn(dialog, [&](wxWindow& window) {
            auto* const grid = dynamic_cast<PropertyGrid*>(&window);
            for (int line = 0; grid && line < grid->GetItemCount(); line++) {
                if (grid->GetDisplayText(line, 0) == name) {
                    grid->Select(line, 1);
                    return true;
                }
            }
            return false;
        })) << name;
    }

    static void ChooseProduct(wxWindow& dialog, const UID& type)
    {
        EXPECT_TRUE(FindIn(dialog, [&](wxWindow& window) {
            auto* const choice = dynamic_cast<ProductChoice*>(&window);
            if (choice)
                choice->SetSelectedProduct(type);
            return choice != nullptr;
        }));
    }

    /// Returns the job that the button submits once all values are detected.
    std::shared_ptr<Job> Submit(wxWindow& dialog, const char* button = "Su&bmit Copy")
    {
        const test::CountedMessages questions;
        DiscardSent();
        Press(dialog, button);
        std::shared_ptr<Job> job;
        EXPECT_TRUE(test::PumpUntil([&] {
            for (const auto& message : TakeSent<JobMsg>())
                job = message->m_Job;
            return job != nullptr;
        }));
        return job;
    }
};

/// Closes message boxes at once, and keeps the text of the latest.
class LatestMessage final : public wxModalDialogHook {
public:
    LatestMessage() { Register(); }

    wxString text;

private:
    int Enter(wxDialog* dialog) override
    {
        if (const auto* const box = dynamic_cast<wxMessageDialogBase*>(dialog))
            text = box->GetMessage();
        return wxID_OK;
    }
};

/// Returns a value of the job that was submitted last, as the next program can repeat it.
String LatestRepeated(const char* name)
{
    RepeatFile repeated;
    repeated.LoadJobs();
    String latest;
    while (repeated.SetNextSection())
        latest = repeated.Value(name);
    return latest;
}

/// Returns the name of each unit, with the files in `directory` that its renderer receives.
String DescribeUnits(const std::shared_ptr<Job>& job, const Path& directory)
{
    test::FakeProgram engine(test::FakeProgram::k_Engine);
    engine.Add(job);
    String units;
    while (const auto unit = std::dynamic_pointer_cast<ProcessJob>(test::TakeUnit(*job))) {
        Path executable;
        units += unit->Name() + ":";
        for (const Path argument : SplitCommand(unit->CreateCommandLine(executable))) {
            if (argument.Contains(directory))
                units += " " + argument.Leaf();
        }
        units += "; ";
    }
    return units;
}

TEST_F(JobWindows, RenderAllFilesOfASceneWhenOneIsChosen)
{
    const test::ModulesDirectory modules;
    modules.Write("Tracer.ppx",
                  "[Module]\nID=8d0f5a1c-3b60-4f0e-9a53-2f3f0c1be7a4\nName=Tracer\n"
                  "Command=$(ActualScene)\nCheckForMultipleFiles=yes\n");
    modules.Write("Maya.ini", "");
    modules.InstallProducts();
    const struct {
        const char *product, *parameter, *chosen;
        vector<const char*> others;
        const char* units;
    } k_Cases[] = {
        {"Tracer",
         p_Scene,
         "s_1000.x",
         {"s_0999.x", "s_1001.x"},
         "0999-1000: s_0999.x s_1000.x; 1001: s_1001.x; "},
        {"Tracer",
         p_Scene,
         "s_1001.x",
         {"s_999.x", "s_1000.x"},
         "0999-1000: s_999.x s_1000.x; 1001: s_1001.x; "},
        {"MR",
         p_Scene,
         "s.0002.mi",
         {"s.0001.mi", "s.0003.mi"},
         "0001-0002: s.0001.mi s.0002.mi; 0003: s.0003.mi; "},
        {"mx",
         p_Scene,
         "s_1000.mxs",
         {"s_0999.mxs"},
         "0999: s_0999.mxs s_0999.mxi; 1000: s_1000.mxs s_1000.mxi; "},
        {"Indigo",
         p_Scene,
         "s_1000.igs",
         {"s_0999.igs"},
         "0999: s_0999.igs s_0999.igi; 1000: s_1000.igs s_1000.igi; "},
        {"Fry",
         p_Scene,
         "s_1000.xml",
         {"s_0999.xml"},
         "0999: s_0999.xml s_0999.dsi; 1000: s_1000.xml s_1000.dsi; "},
        {"Thea",
         p_Scene,
         "s_1000.thea",
         {"s_0999.thea"},
         "0999: s_0999.thea s_0999.img.thea; 1000: s_1000.thea s_1000.img.thea; "},
        {"imgcvt",
         "InSequence",
         "p8.tga",
         {"p7.tga", "p9.tga"},
         "0007-0008: p@.tga; 0009: p@.tga; "},
    };
    for (const auto& [product, parameter, chosen, others, units] : k_Cases) {
        SCOPED_TRACE(product);
        const Path directory = test::NewDirectory();
        test::WriteFile(directory / chosen, "");
        for (const char* const other : others)
            test::WriteFile(directory / other, "");
        UID type;
        ASSERT_TRUE(JobFactory::FindType(product, type));
        auto* const dialog = new JobDlg(test::NewJob(type, {{p_Status, "0"}, {p_PacketSize, "2"}}));
        Edit(*dialog, parameter, directory / chosen);
        EXPECT_EQ(DescribeUnits(Submit(*dialog), directory), units);
        dialog->Destroy();
    }
}

TEST_F(JobWindows, SubmitANewJobWithTheTypedValues)
{
    auto* const dialog = new JobDlg(NewJob({{p_Status, SFormat("%d", JobStatus::Complete)}}));
    Type(*dialog, p_Name, "shot 7");
    Type(*dialog, p_Priority, "80");
    DiscardSent();
    Press(*dialog, "Submit");
    const auto sent = TakeSent<JobMsg>();
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_EQ(sent[0]->m_Job->Name(), "shot 7");
    EXPECT_EQ(sent[0]->m_Job->Priority(), 80);
    dialog->Destroy();
}

TEST_F(JobWindows, CopyTheBytesOfAPathThatIsNotUTF8)
{
    const UID type = test::InstallProduct(std::array{
        ParameterRow{.name = "Scene", .flags = Parameter::JobParameter},
        ParameterRow{
            .name = "Extra", .type = Parameter::Parameters, .flags = Parameter::JobParameter}});
    const OptionMap values{
        {p_Name, "shot"}, {"Scene", "/caf\xE9/a.scene"}, {"Extra", "-o /caf\xE9/a"}};
    auto* const dialog = new JobDlg(test::NewJob(type, values));
    DiscardSent();
    Press(*dialog, "Su&bmit Copy");
    const auto sent = TakeSent<JobMsg>();
    ASSERT_EQ(sent.size(), 1u);
    for (const auto& [name, value] : values)
        EXPECT_EQ(sent[0]->m_Job->Get(name), value) << name;
    dialog->Destroy();
}

TEST_F(JobWindows, SubmitNothingWhileTheKeyThatEndedAnEditIsHeld)
{
    auto* const dialog = new JobDlg(NewJob({{p_Name, "shot"}, {p_Status, "0"}}));
    ASSERT_TRUE(test::PumpUntil(
        [&] { return dialog->IsActive() && dynamic_cast<wxpTextCtrl*>(wxWindow::FindFocus()); }));
    int keys = 0;
    dialog->Bind(wxEVT_CHAR_HOOK, [&](wxKeyEvent& event) {
        event.Skip();
        ++keys;
    });
    DiscardSent();
    wxUIActionSimulator user;
    user.KeyDown(WXK_RETURN);
    EXPECT_TRUE(test::PumpUntil([&] { return keys > 2; }));
    EXPECT_TRUE(TakeSent<JobMsg>().empty());
    user.KeyUp(WXK_RETURN);
    user.Char(WXK_RETURN);
    bool submitted = false;
    EXPECT_TRUE(test::PumpUntil([&] { return submitted |= !TakeSent<JobMsg>().empty(); }));
}

TEST_F(JobWindows, RefuseANewJobThatWouldBeCompleteWithoutRenderingAnything)
{
    const UID type = test::InstallProduct<test::JobWith<SequenceDistributor>>(
        std::array{ParameterRow{.name = p_Range, .flags = Parameter::JobParameter}});
    auto* const dialog = new JobDlg(
        test::NewJob(type, {{p_Name, "shot"}, {p_Status, SFormat("%d", JobStatus::Complete)}}));
    DiscardSent();
    {
        const test::CountedMessages messages;
        Press(*dialog, "Submit");
        EXPECT_EQ(messages.count, 1);
    }
    EXPECT_TRUE(TakeSent<JobMsg>().empty());

    Type(*dialog, p_Range, "1-3");
    Press(*dialog, "Submit");
    EXPECT_EQ(TakeSent<JobMsg>().size(), 1u);
    dialog->Destroy();
}

TEST_F(JobWindows, RefuseTypingErrorsInEditedRanges)
{
    const UID type = test::InstallProduct<test::JobWith<SequenceDistributor>>(std::array{
        ParameterRow{.name = p_Range, .flags = Parameter::JobParameter},
        ParameterRow{.name = p_Scene, .flags = Parameter::JobParameter},
        ParameterRow{.name = "Output", .flags = Parameter::JobParameter | Parameter::Required}});
    const auto job = test::NewJob(type, {{p_Name, "shot"}, {p_Range, "1,2;4"}});
    Receive(JobMsg::Create(job));
    auto* const dialog = new JobDlg(job);
    test::CountedMessages messages;
    const auto isSent = [&](const char* button) {
        DiscardSent();
        Press(*dialog, button);
        return !TakeSent<JobMsg>().empty();
    };
    Type(*dialog, p_Scene, "b");
    EXPECT_TRUE(isSent("Update")) << "the farm already has this range";
    EXPECT_EQ(messages.count, 0);
    for (const char* range : {"1..4", ""}) {
        Type(*dialog, p_Range, range);
        EXPECT_FALSE(isSent("Update")) << range;
        EXPECT_FALSE(isSent("Su&bmit Copy")) << range;
    }
    EXPECT_EQ(messages.count, 4) << "the missing output does not matter yet";
    Type(*dialog, p_Range, "1-4,");
    EXPECT_TRUE(isSent("Update"));
    dialog->Destroy();
}

TEST_F(JobWindows, RefuseEditsThatPutAllFramesIntoOneFile)
{
    const test::ModulesDirectory modules;
    modules.InstallProducts();
    UID type;
    ASSERT_TRUE(JobFactory::FindType("Indigo", type));
    const std::pair<const char*, const char*> edits[] = {{p_Output, "a.igi"}, {"o", "a.png"}};
    for (const auto& [name, value] : edits) {
        const auto job = test::NewJob(type,
                                      {{p_Range, "1-3"},
                                       {p_Output, "a$(Frame).igi"},
                                       {p_IndigoOverrides, "o:a$(Frame).png"}});
        Receive(JobMsg::Create(job));
        auto* const dialog = new JobDlg(job);
        Edit(*dialog, name, value);
        DiscardSent();
        const test::CountedMessages messages;
        Press(*dialog, "Update");
        EXPECT_TRUE(test::PumpUntil([&] { return messages.count == 1; })) << name;
        EXPECT_TRUE(TakeSent<JobMsg>().empty()) << name;
        dialog->Destroy();
    }
}

TEST_F(JobWindows, RefuseToWaitForAnythingButTheIDsOfJobs)
{
    auto* const dialog = new JobDlg(AddJob({{p_Name, "comp"}})->GetJob());
    const String id = UID(/*generate=*/true).ToString();
    const std::pair<String, bool> values[] = {
        {"render", false}, {id + "," + id, false}, {id + ";render", false}, {id + "; " + id, true}};
    for (const auto& [value, isAccepted] : values) {
        Type(*dialog, p_WaitForJobID, value);
        DiscardSent();
        const test::CountedMessages messages;
        Press(*dialog, "Su&bmit Copy");
        EXPECT_EQ(messages.count, isAccepted ? 0 : 1) << value;
        EXPECT_EQ(TakeSent<JobMsg>().size(), isAccepted ? 1u : 0u) << value;
    }
    dialog->Destroy();
}

TEST_F(JobWindows, SayWhetherAnUpdateOrANewJobIsRefused)
{
    auto* const dialog = new JobDlg(AddJob({{p_Name, "comp"}})->GetJob());
    Type(*dialog, p_WaitForJobID, "not an ID");
    const std::pair<const char*, const char*> buttons[] = {
        {"Update", "Could not update job"}, {"Su&bmit Copy", "Could not create job"}};
    for (const auto& [button, refusal] : buttons) {
        const LatestMessage message;
        Press(*dialog, button);
        EXPECT_TRUE(message.text.StartsWith(refusal)) << message.text;
    }
    dialog->Destroy();
}

TEST_F(JobWindows, SendOnlyTheValuesThatWereEditedInThem)
{
    const auto job = AddJob({{p_Name, "shot"}, {p_Priority, "40"}, {p_Note, "old"}});
    auto* const dialog = new JobDlg(job->GetJob());
    SetParameter(job->GetJob()->ID(), p_Note, "changed by somebody else");
    Type(*dialog, p_Priority, "80");
    DiscardSent();
    Press(*dialog, "Update");
    const auto sent = TakeSent<JobMsg>();
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_EQ(sent[0]->m_Job->ID(), job->GetJob()->ID());
    EXPECT_EQ(sent[0]->m_Job->Priority(), 80);
    EXPECT_EQ(sent[0]->m_Job->Note(), "changed by somebody else");
    dialog->Destroy();
}

TEST_F(JobWindows, KeepDetectedImageFormatsOnlyInTheEditedJob)
{
    const UID type = test::InstallProduct(std::array{ParameterRow{
        .name = p_ImageFormat, .type = Parameter::FileList, .flags = Parameter::JobParameter}});
    const auto job = test::NewJob(
        type, {{p_Name, "shot"}, {p_ImageFormat, "a%d;b%d"}, {p_DetectedFormats, "b%d"}});
    Receive(JobMsg::Create(job));
    auto* const dialog = new JobDlg(job);
    const auto formatsAfter = [&](const char* button) {
        DiscardSent();
        Press(*dialog, button);
        const auto sent = TakeSent<JobMsg>();
        return sent.empty() ? String() : sent[0]->m_Job->Get(p_ImageFormat);
    };
    EXPECT_EQ(formatsAfter("Update"), "a%d;b%d");
    EXPECT_EQ(LatestRepeated(p_ImageFormat), "a%d");
    const JobFile last(PlonixApp::GetOptions().Filename().Branch() / "LastJob.pj");
    EXPECT_EQ(last.front()->Get(p_ImageFormat), "a%d");

    EXPECT_EQ(formatsAfter("Su&bmit Copy"), "a%d");
    job->SetFinished();
    Receive(JobMsg::Create(job));
    test::CountedMessages messages;
    messages.answer = wxID_YES; // to submit a new job
    EXPECT_EQ(formatsAfter("Submit"), "a%d");
    dialog->Destroy();
}

TEST_F(JobWindows, ForgetTheImagesOfAJobWhenAnotherProductIsChosen)
{
    const auto install = [](const char* program) {
        return test::InstallProduct(
            std::array{ParameterRow{.name = p_Executable, .defaultValue = program},
                       ParameterRow{.name = p_ImageFormat,
                                    .type = Parameter::FileList,
                                    .flags = Parameter::JobParameter}},
            program);
    };
    const UID maya = install("Render");
    const UID nuke = install("nuke");
    auto* const dialog = new JobDlg(test::NewJob(
        maya, {{p_ImageFormat, "a%d;b%d"}, {p_DetectedFormats, "b%d"}, {p_Status, "7"}}));
    ChooseProduct(*dialog, nuke);
    const auto job = Submit(*dialog, "Submit");
    job->SetFinished();
    Receive(JobMsg::Create(job));
    ChooseProduct(*dialog, maya);
    EXPECT_EQ(Submit(*dialog)->Get(p_ImageFormat), "a%d");
    dialog->Destroy();
}

TEST_F(JobWindows, ForgetTheImagesOfAnEndedJobWithItsScene)
{
    const UID type = InstallSceneProduct([](OptionMap& values) {
        if (values[p_Scene] == "a")
            values[p_ImageFormat] = "a%d";
    });
    auto* const dialog = new JobDlg(test::NewJob(type, {{p_Status, "0"}}));
    Edit(*dialog, p_Scene, "a");
    const auto job = SDuplicateJob(*Submit(*dialog, "Submit"), /*copyDistributor=*/false);
    for (const char* name : {p_ImageFormat, p_DetectedFormats})
        job->Set(name, "a%d;learned%d");
    job->SetFinished();
    Receive(JobMsg::Create(job));
    Edit(*dialog, p_Scene, "without images");
    EXPECT_EQ(Submit(*dialog)->Get(p_ImageFormat), "");
    dialog->Destroy();
}

TEST_F(JobWindows, WaitForTypedImagesThatAnEndedJobHadToo)
{
    const UID type = InstallSceneProduct([](OptionMap&) {});
    auto* const dialog = new JobDlg(test::NewJob(type,
                                                 {{p_ImageFormat, "learned%d"},
                                                  {p_DetectedFormats, "learned%d"},
                                                  {p_Status, SFormat("%d", JobStatus::Complete)}}));
    EXPECT_EQ(Submit(*dialog)->Get(p_ImageFormat), "");
    Edit(*dialog, p_ImageFormat, "learned%d");
    const auto job = Submit(*dialog);
    EXPECT_EQ(job->Get(p_ImageFormat), "learned%d");
    EXPECT_EQ(job->Get(p_DetectedFormats), "");
    dialog->Destroy();
}

TEST_F(JobWindows, UpdateTheJobThatTheyHaveSubmittedLast)
{
    auto* const dialog = new JobDlg(NewJob({{p_Name, "shot"}, {p_Status, "7"}}));
    for (int i = 0; i < 2; i++) {
        const auto job = Submit(*dialog, "Submit");
        Type(*dialog, p_Priority, "70");
        EXPECT_EQ(Submit(*dialog, "Update")->ID(), job->ID());
        const auto ended = SDuplicateJob(*job, /*copyDistributor=*/false);
        ended->SetFinished();
        Receive(JobMsg::Create(ended));
        EXPECT_TRUE(dialog->GetTitle().StartsWith("New Job: shot")) << dialog->GetTitle();
    }
    dialog->Destroy();
}

/// Another scene replaces what was typed for the job that the window has submitted, and the values of a
/// job that it was opened to edit.
TEST_F(JobWindows, UpdateAJobWithTheNameAndTheRangeThatTheyShow)
{
    const UID type = InstallSceneProduct([](OptionMap& values) {
        values[p_Name] = values[p_Scene];
        values[p_Range] = "7-8";
    });
    const auto describe = [](const Job& job) { return job.Name() + " " + job.Get(p_Range); };
    auto* const dialog = new JobDlg(test::NewJob(type, {{p_Status, "7"}}));
    Edit(*dialog, p_Name, "mine");
    Edit(*dialog, p_Range, "1-4");
    const auto job = Submit(*dialog, "Submit");
    EXPECT_EQ(describe(*job), "mine 1-4");
    Edit(*dialog, p_Scene, "a");
    EXPECT_EQ(describe(*Submit(*dialog, "Update")), "a 7-8");
    Edit(*dialog, p_Name, "typed later");
    EXPECT_EQ(describe(*Submit(*dialog, "Update")), "typed later 7-8");
    dialog->ShowCopyOf(*test::NewJob(type, {{p_Name, "loaded"}, {p_Range, "5"}, {p_Status, "7"}}));
    EXPECT_EQ(describe(*Submit(*dialog, "Update")), "loaded 5");
    dialog->Destroy();

    Receive(JobMsg::Create(job));
    auto* const editor = new JobDlg(job);
    Edit(*editor, p_Scene, "b");
    for (const char* const button : {"Su&bmit Copy", "Update"})
        EXPECT_EQ(describe(*Submit(*editor, button)), "b 7-8") << button;
    editor->Destroy();
}

TEST_F(JobWindows, KeepTheProgramOfAnEditedJob)
{
    const auto install = [](const char* program) {
        return test::InstallProduct({{ParameterRow{
            .name = p_Executable, .flags = Parameter::JobParameter, .defaultValue = program}}});
    };
    const auto job = test::NewJob(install("Render"), {{p_Status, "0"}});
    const auto other = test::NewJob(install("nuke"), {{p_Status, "7"}, {p_Name, "other"}});
    auto* const dialog = new JobDlg(job);
    dialog->ShowCopyOf(*other); // its type stays
    const auto sent = Submit(*dialog, "Submit");
    EXPECT_EQ(sent->Name(), "other");
    EXPECT_EQ(sent->GetParameterString(p_Executable), "Render");
    dialog->Destroy();
}

TEST_F(JobWindows, KeepEditsThatTheMasterHasNotConfirmed)
{
    const auto job = AddJob({{p_Name, "shot"}, {p_Priority, "40"}});
    auto* const dialog = new JobDlg(job->GetJob());
    const auto update = [&] {
        DiscardSent();
        Press(*dialog, "Update");
        const auto sent = TakeSent<JobMsg>();
        EXPECT_EQ(sent.size(), 1u);
        return sent.at(0);
    };
    Type(*dialog, p_Priority, "80");
    update();
    SetParameter(job->GetJob()->ID(), p_Status, SFormat("%d", JobStatus::InProgress));
    Type(*dialog, p_Note, "soon");
    const auto both = update();
    EXPECT_EQ(both->m_Job->Priority(), 80);
    EXPECT_EQ(both->m_Job->Note(), "soon");

    Receive(both);
    SetParameter(job->GetJob()->ID(), p_Priority, "60");
    EXPECT_EQ(update()->m_Job->Priority(), 60) << "it is no longer an edit of this window";

    Type(*dialog, p_Note, "later");
    update();
    wxCommandEvent lost(wxPLONIX_DISCONNECT_EVENT);
    wxTheApp->ProcessEvent(lost);
    Receive(JobMsg::Create(SDuplicateJob(*job->GetJob(), /*copyDistributor=*/true)));
    EXPECT_EQ(update()->m_Job->Note(), "later");
    dialog->Destroy();
}

TEST_F(JobWindows, ShowTheValuesThatTheMasterHasKept)
{
    const test::ModulesDirectory modules;
    modules.InstallProducts();
    UID type;
    ASSERT_TRUE(JobFactory::FindType("Maxwell", type));
    const struct {
        const char *refused, *value;
        const char *name,
            *range; // which belong to a refused scene, but otherwise to a later report
    } cases[] = {{p_Scene, "b$(Frame).mxs", "shot", "1-4"}, {p_Repeat, "5", "run", "7-8"}};
    for (const auto& [refused, value, name, range] : cases) {
        const auto job = test::NewJob(
            type,
            {{p_Name, "shot"}, {p_Range, "1-4"}, {p_Scene, "a$(Frame).mxs"}, {p_Repeat, "2"}});
        Receive(JobMsg::Create(job));
        auto* const dialog = new JobDlg(job);
        Type(*dialog, refused, value);
        Type(*dialog, p_Range, "7-8");
        Type(*dialog, p_Name, "run");
        Submit(*dialog, "Update");
        Type(*dialog, p_Note, "not reported yet");
        EXPECT_EQ(Submit(*dialog, "Update")->Get(refused), value);

        Receive(JobMsg::Create(SDuplicateJob(*job, /*copyDistributor=*/true)));
        const auto refusal = RequestFailedMsg::Create("kept");
        refusal->SetSyncID(job->ID());
        Receive(refusal);
        const auto next = Submit(*dialog, "Update");
        EXPECT_EQ(next->Get(refused), job->Get(refused));
        EXPECT_EQ(next->Name(), name);
        EXPECT_EQ(next->Get(p_Range), range);
        EXPECT_EQ(next->Note(), "not reported yet");
        dialog->Destroy();
    }
}

TEST_F(JobWindows, ForgetASubmittedJobThatWasDeletedBeforeItWasReported)
{
    auto* const dialog = new JobDlg(NewJob({{p_Name, "shot"}, {p_Status, "7"}}));
    Receive(DeleteJobMsg::Create(Submit(*dialog, "Submit")->ID()));
    EXPECT_TRUE(dialog->GetTitle().StartsWith("New Job: shot")) << dialog->GetTitle();
    EXPECT_EQ(Submissions::Count(), 0u) << "it would be sent again";
    dialog->Destroy();
}

TEST_F(JobWindows, AskBeforeAnUpdateBecomesANewJob)
{
    for (const bool deleted : {false, true}) {
        const auto job = AddJob({{p_Name, "shot"}});
        const UID id = job->GetJob()->ID();
        auto* const dialog = new JobDlg(job->GetJob());
        if (deleted) {
            const auto message = DeleteJobMsg::Create();
            message->m_JobID = id;
            Receive(message);
        } else {
            const auto finished = SDuplicateJob(*job->GetJob(), /*copyDistributor=*/true);
            finished->SetStatus(JobStatus::Complete);
            Receive(FinishedJobMsg::Create(finished));
        }
        EXPECT_TRUE(dialog->GetTitle().StartsWith("New Job: shot")) << dialog->GetTitle();
        DiscardSent();
        test::CountedMessages messages;
        messages.answer = wxID_NO;
        Press(*dialog, "Submit");
        EXPECT_EQ(messages.count, 1);
        EXPECT_TRUE(TakeSent<JobMsg>().empty());

        messages.answer = wxID_YES;
        Press(*dialog, "Submit");
        const auto sent = TakeSent<JobMsg>();
        ASSERT_EQ(sent.size(), 1u);
        EXPECT_NE(sent[0]->m_Job->ID(), id);
        EXPECT_EQ(messages.count, 2);
        dialog->Destroy();
    }
}

TEST_F(JobWindows, NameRequiredValuesThatAreMissing)
{
    const UID type = test::InstallProduct(std::array{
        ParameterRow{.name = "Output", .flags = Parameter::JobParameter | Parameter::Required}});
    auto* const dialog = new JobDlg(test::NewJob(type, {{p_Name, "shot"}}));
    test::CountedMessages messages;
    messages.answer = wxID_CANCEL;
    DiscardSent();
    Press(*dialog, "Submit");
    EXPECT_EQ(messages.count, 1);
    EXPECT_TRUE(TakeSent<JobMsg>().empty());
    Type(*dialog, "Output", "/a.png");
    Press(*dialog, "Submit");
    EXPECT_EQ(messages.count, 1);
    EXPECT_EQ(TakeSent<JobMsg>().size(), 1u);

    Type(*dialog, "Output", "");
    Press(*dialog, "Update");
    EXPECT_EQ(messages.count, 1) << "it is an update, even if the master has not answered yet";
    dialog->Destroy();
}

TEST_F(JobWindows, AskAboutEachSetOfMissingValuesOnce)
{
    const UID type = test::InstallProduct(std::array{
        ParameterRow{.name = p_Scene, .flags = Parameter::JobParameter | Parameter::Required},
        ParameterRow{.name = "Output", .flags = Parameter::JobParameter | Parameter::Required}});
    struct User : wxModalDialogHook {
        User() { Register(); }
        int Enter(wxDialog* dialog) override
        {
            ++questions;
            FindIn(*dialog, [](wxWindow& window) {
                auto* const remember = dynamic_cast<wxpCheckBox*>(&window);
                if (remember)
                    remember->SetValue(true);
                return remember != nullptr;
            });
            dialog->TransferDataFromWindow();
            return wxID_OK;
        }
        int questions = 0;
    } user;
    auto* const dialog =
        new JobDlg(test::NewJob(type, {{p_Name, "shot"}, {p_Scene, "/a.scene"}, {p_Status, "7"}}));
    const auto questionsAfter = [&](const char* button) {
        user.questions = 0;
        Press(*dialog, button);
        return user.questions;
    };
    EXPECT_EQ(questionsAfter("Su&bmit Copy"), 1);
    EXPECT_EQ(questionsAfter("Su&bmit Copy"), 0);
    Type(*dialog, p_Scene, "");
    EXPECT_EQ(questionsAfter("Su&bmit Copy"), 1) << "another value is missing";
    dialog->Destroy();
}

TEST_F(JobWindows, KeepEditsWhenTheirProductIsReplaced)
{
    const auto original = test::NewProduct();
    AddRows(*original,
            std::array{ParameterRow{.name = "Old", .flags = Parameter::JobParameter},
                       ParameterRow{
                           .name = "Size", .flags = Parameter::JobParameter, .defaultValue = "1"}});
    JobFactory::InstallProduct(original);
    const UID type = original->GetType();
    const auto job = test::NewJob(type, {{p_Name, "shot"}});
    Receive(JobMsg::Create(job));
    auto* const dialog = new JobDlg(JobList::GetJobA(job->ID()));
    wxpTextCtrl* editor = nullptr;
    ASSERT_TRUE(test::PumpUntil([&] {
        editor = dynamic_cast<wxpTextCtrl*>(wxWindow::FindFocus());
        return editor && dialog->IsDescendant(editor) && editor->GetValue() == "shot";
    }));

    JobFactory::InstallProduct(original->DeepCopy()); // as after a reconnection
    wxTheApp->ProcessIdle();
    EXPECT_EQ(wxWindow::FindFocus(), editor);

    Type(*dialog, "Old", "typed");
    Type(*dialog, p_Note, "typed");
    const auto changed = original->DeepCopy();
    changed->DeleteParam("Old");
    changed->GetMutableParam("Size").SetDefault("2");
    JobFactory::InstallProduct(changed);
    wxTheApp->ProcessIdle();

    DiscardSent();
    test::CountedMessages messages;
    messages.answer = wxID_NO;
    Press(*dialog, "Update");
    EXPECT_EQ(messages.count, 1);
    EXPECT_TRUE(TakeSent<JobMsg>().empty());
    messages.answer = wxID_YES;
    Press(*dialog, "Update");
    const auto sent = TakeSent<JobMsg>();
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_EQ(sent[0]->m_Job->Note(), "typed");
    EXPECT_FALSE(sent[0]->m_Job->Has("Size")) << "nobody has edited it";
    Press(*dialog, "Update");
    EXPECT_EQ(messages.count, 2) << "the user has answered";
    dialog->Destroy();
}

TEST_F(JobWindows, LetTheUserTypeTheFirstValueAtOnce)
{
    auto* const dialog = new JobDlg(NewJob({{p_Name, "shot"}}));
    // On a fast machine, the window has the focus before its first idle event.
    dialog->SetEvtHandlerEnabled(false);
    ASSERT_TRUE(test::PumpUntil(
        [&] { return dialog->IsActive() && dialog->IsDescendant(wxWindow::FindFocus()); }));
    dialog->SetEvtHandlerEnabled(true);
    EXPECT_TRUE(test::PumpUntil([] { return FindFocusedEditor() != nullptr; }));
    dialog->Destroy();
}

TEST_F(JobWindows, KeepTheEditorThatTheFirstClickHasOpened)
{
    auto* const dialog = new JobDlg(NewJob({{p_Name, "shot"}}));
    dialog->SetEvtHandlerEnabled(false); // as if it had never been active before the click
    PropertyGrid* grid = nullptr;
    FindIn(*dialog, [&](wxWindow& window) {
        grid = dynamic_cast<PropertyGrid*>(&window);
        return grid != nullptr;
    });
    ASSERT_TRUE(test::PumpUntil([&] {
        return dialog->IsActive() && grid->GetCellRect(/*row=*/1, /*column=*/1).width > 200;
    }));
    int line = 0;
    while (line < grid->GetItemCount() && grid->GetDisplayText(line, 0) != p_Pool)
        line++;
    const wxRect cell = grid->GetCellRect(line, /*column=*/1);
    test::Click(*grid->GetBody(), cell.GetTopLeft() + wxPoint(10, cell.height / 2));
    ASSERT_TRUE(test::PumpUntil([&] { return grid->IsEditing(); }));

    int idle = 0;
    dialog->Bind(wxEVT_IDLE, [&idle](wxIdleEvent& event) {
        event.Skip();
        ++idle;
    });
    dialog->SetEvtHandlerEnabled(true);
    ASSERT_TRUE(test::PumpUntil([&] { return idle > 1; }));
    EXPECT_TRUE(FindIn(*dialog, [&](wxWindow& window) {
        return dynamic_cast<PropertyEditor*>(&window) && window.IsShown()
            && window.GetRect() == grid->GetCellRect(line, /*column=*/1);
    }));
    dialog->Destroy();
}

TEST_F(JobWindows, KeepTheirEditorOverItsCell)
{
    auto* const dialog = new JobDlg(NewJob({{p_Name, "shot"}}));
    const auto fillsCellWiderThan = [dialog](int width) {
        const wxWindow* const editor = FindFocusedEditor();
        auto* const grid = editor ? dynamic_cast<PropertyGrid*>(editor->GetGrandParent()) : nullptr;
        return grid && dialog->IsDescendant(grid) && editor->GetSize().x > width
            && editor->GetRect() == grid->GetCellRect(/*row=*/1, /*column=*/1);
    };
    // On a busy machine, a new window is active before it has its size.
    ASSERT_TRUE(test::PumpUntil([&] { return fillsCellWiderThan(200); }));
    const int before = FindFocusedEditor()->GetSize().x;
    dialog->SetSize(dialog->GetSize().x + 100, dialog->GetSize().y);
    EXPECT_TRUE(test::PumpUntil([&] { return fillsCellWiderThan(before); }));
    dialog->Destroy();
}

TEST_F(JobWindows, FollowAJobThatOthersChange)
{
    const auto job = AddJob({{p_Name, "shot"}, {p_Priority, "40"}, {p_Status, "-1"}});
    const UID id = job->GetJob()->ID();
    const wxWeakRef<JobDlg> dialog = new JobDlg(job->GetJob());
    wxpTextCtrl* editor = nullptr;
    ASSERT_TRUE(test::PumpUntil([&] {
        editor = dynamic_cast<wxpTextCtrl*>(wxWindow::FindFocus());
        return editor && dialog->IsDescendant(editor) && editor->GetValue() == "shot";
    }));
    SetParameter(id, p_Name, "shot 1");
    EXPECT_EQ(editor->GetValue(), "shot 1");
    editor->SetValue("shot 2");

    SetParameter(id, p_Name, "shot 3");
    SetParameter(id, p_Status, "0");
    SetParameter(id, p_Priority, "60");
    EXPECT_EQ(wxWindow::FindFocus(), editor);
    EXPECT_EQ(editor->GetValue(), "shot 2");

    Type(*dialog, p_Status, "-1"); // as when the window opened
    DiscardSent();
    Press(*dialog, "Update");
    vector<std::shared_ptr<JobMsg>> sent;
    ASSERT_TRUE(test::PumpUntil([&] {
        if (sent.empty())
            sent = TakeSent<JobMsg>();
        return !sent.empty();
    }));
    EXPECT_EQ(sent[0]->m_Job->Name(), "shot 2");
    EXPECT_TRUE(sent[0]->m_Job->IsPaused());
    EXPECT_EQ(sent[0]->m_Job->Priority(), 60);
    dialog->Destroy();
}

TEST_F(JobWindows, KeepTheEnginesThatOthersExclude)
{
    const auto [mine, added, removed] =
        std::array{AddEngine("a")->ID(), AddEngine("b")->ID(), AddEngine("c")->ID()};
    const auto job = AddJob({{p_Name, "shot"}, {p_ExcludeEngines, removed.ToString()}});
    auto* const dialog = new JobDlg(job->GetJob());
    vector<wxpCheckListBox*> lists;
    FindIn(*dialog, [&](wxWindow& window) {
        if (auto* const list = dynamic_cast<wxpCheckListBox*>(&window))
            lists.push_back(list);
        return false;
    });
    ASSERT_EQ(lists.size(), 2u);
    lists[1]->Check(lists[1]->FindString("a"), true);
    SetParameter(job->GetJob()->ID(), p_ExcludeEngines, added.ToString());
    DiscardSent();
    Press(*dialog, "Update");
    const auto sent = TakeSent<JobMsg>();
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_THAT(sent[0]->m_Job->ExcludeEngines(), UnorderedElementsAre(mine, added));
    dialog->Destroy();
}

TEST_F(JobWindows, DoNotWaitForTheFramesOfASceneThatIsNoLongerChosen)
{
    std::promise<void> submitted;
    const UID type = InstallSceneProduct([read = submitted.get_future().share()](auto& values) {
        if (values[p_Scene] != "slow")
            return;
        read.wait();
        values[k_Frames] = "1-100";
    });

    auto* const dialog = new JobDlg(test::NewJob(type, {{p_Name, "shot"}, {p_Status, "0"}}));
    Edit(*dialog, p_Scene, "slow");
    Edit(*dialog, p_Scene, "another");
    EXPECT_EQ(Submit(*dialog)->Get(k_Frames), "");
    submitted.set_value();
    Edit(*dialog, p_Scene, "third");
    const auto job = Submit(*dialog);
    EXPECT_EQ(job->Get(p_Scene), "third");
    EXPECT_EQ(job->Get(k_Frames), "");
    dialog->Destroy();
}

TEST_F(JobWindows, WaitForTheFramesOfASceneThatWasTypedAfterSubmit)
{
    std::promise<void> typed;
    const UID type = InstallSceneProduct([read = typed.get_future().share()](OptionMap& values) {
        read.wait();
        values[k_Frames] = "of " + values[p_Scene];
    });

    auto* const dialog = new JobDlg(test::NewJob(type, {{p_Name, "shot"}, {p_Status, "0"}}));
    // Else its editors lose the focus, and end.
    ASSERT_TRUE(test::PumpUntil([&] { return dialog->IsActive(); }));
    Edit(*dialog, p_Scene, "first");
    Press(*dialog, "Submit");
    EditCell(*dialog, p_Scene);
    EXPECT_TRUE(FindIn(*dialog, [](wxWindow& editor) {
        auto* const text = dynamic_cast<wxpTextCtrl*>(&editor);
        if (text && text->GetValue() == "first")
            text->SetValue("second");
        return text && text->GetValue() == "second";
    }));
    DiscardSent();
    typed.set_value();
    vector<std::shared_ptr<JobMsg>> sent;
    ASSERT_TRUE(test::PumpUntil([&] {
        if (sent.empty())
            sent = TakeSent<JobMsg>();
        return !sent.empty();
    }));
    EXPECT_EQ(sent[0]->m_Job->Get(k_Frames), "of second");
    dialog->Destroy();
}

TEST_F(JobWindows, SubmitNoJobThatWasLoadedWhileAnotherOneWaited)
{
    std::promise<void> loaded;
    const UID type =
        InstallSceneProduct([read = loaded.get_future().share()](OptionMap&) { read.wait(); });
    auto* const dialog = new JobDlg(test::NewJob(type, {{p_Status, "7"}}));
    const auto isReady = [&] {
        return FindIn(*dialog, [](wxWindow& window) {
            return window.GetLabel() == "Su&bmit Copy" && window.IsEnabled();
        });
    };
    const test::CountedMessages questions;
    Edit(*dialog, p_Scene, "slow");
    DiscardSent();
    Press(*dialog, "Submit");
    EXPECT_FALSE(isReady());
    dialog->ShowCopyOf(*test::NewJob(type, {{p_Status, "7"}}));
    EXPECT_TRUE(test::PumpUntil(isReady));
    EXPECT_TRUE(TakeSent<JobMsg>().empty());
    loaded.set_value();
    dialog->Destroy();
}

TEST_F(JobWindows, CopyAJobWithTheFramesOfItsScene)
{
    const UID type = InstallSceneProduct([](OptionMap& values) { values[k_Frames] = "1-9"; });
    auto* const dialog = new JobDlg(test::NewJob(type, {{p_Name, "shot"}, {p_Status, "0"}}));
    Edit(*dialog, p_Scene, "first");
    Press(*dialog, "&Copy");
    ASSERT_TRUE(test::PumpUntil([&] { return wxTopLevelWindows.back() != dialog; }));
    wxWindow* const copy = wxTopLevelWindows.back();
    EXPECT_EQ(Submit(*copy)->Get(k_Frames), "1-9");
    copy->Destroy();
    dialog->Destroy();
}

TEST_F(JobWindows, NameAJobAfterItsSceneUnlessTheUserHasNamedIt)
{
    const UID type =
        InstallSceneProduct([](OptionMap& values) { values[p_Name] = values[p_Scene]; });
    auto* const dialog =
        new JobDlg(test::NewJob(type, {{p_Status, SFormat("%d", JobStatus::Complete)}}));
    const auto submit = [&] {
        DiscardSent();
        Press(*dialog, "Su&bmit Copy");
        String name;
        EXPECT_TRUE(test::PumpUntil([&] {
            for (const auto& message : TakeSent<JobMsg>())
                name = message->m_Job->Name();
            return !name.Empty();
        }));
        return name;
    };
    Edit(*dialog, p_Name, "shot 7");
    Edit(*dialog, p_Scene, "first");
    EXPECT_EQ(submit(), "shot 7");
    Edit(*dialog, p_Scene, "second");
    EXPECT_EQ(submit(), "second");
    dialog->Destroy();
}

TEST_F(JobWindows, ReadAFileAsSoonAsItIsChosen)
{
    const Path scene = test::NewDirectory() + "/a.scene";
    test::WriteFile(scene, "");
    const UID type = InstallSceneProduct([](OptionMap& values) { values[k_Frames] = "1-9"; });
    for (const String& before : {String(), String(scene)}) { // it can have other frames by now
        auto* const dialog = new JobDlg(test::NewJob(type, {{p_Scene, before}, {p_Status, "7"}}));
        ASSERT_TRUE(test::PumpUntil([&] { return dialog->IsActive(); }));
        EditCell(*dialog, p_Scene);
        wxpTextCtrl* text = nullptr;
        ASSERT_TRUE(test::PumpUntil([&] {
            text = dynamic_cast<wxpTextCtrl*>(wxWindow::FindFocus());
            return text && text->GetValue() == ToWx(before);
        }));
        text->SetValue(ToWx(scene));
        {
            FileChooser user;
            Press(*dialog, " ... ");
        }
        EXPECT_TRUE(test::PumpUntil([&] { return GetShown(*dialog, k_Frames) == "1-9"; }));
        test::Press(WXK_ESCAPE);
        EXPECT_TRUE(test::PumpUntil([] { return !FindFocusedEditor(); }));
        EXPECT_EQ(Submit(*dialog)->Get(p_Scene), scene);
        dialog->Destroy();
    }
}

TEST_F(JobWindows, ReadTheSceneAgainForAnotherProduct)
{
    const UID first = InstallSceneProduct([](OptionMap& values) {
        values[p_Scene] = "pattern of " + values[p_Scene];
        values[p_Name] = "first";
        values[k_Frames] = "1-5";
    });
    // The window lists one product for each name, and the test can be repeated.
    const auto other = test::NewProduct(first.ToString());
    AddRows(*other,
            std::array{ParameterRow{.name = p_Scene, .flags = Parameter::JobParameter},
                       ParameterRow{.name = k_Frames, .flags = Parameter::JobParameter},
                       ParameterRow{.name = "Camera", .flags = Parameter::JobParameter}});
    other->SetAutoDetectStrings({{p_Scene, {{"Camera", "of $(Scene)"}, {k_Frames, "1-9"}}}});
    JobFactory::InstallProduct(other);

    for (const char* const range : {"", "3"}) {
        auto* const dialog = new JobDlg(test::NewJob(first, {{p_Status, "7"}}));
        Edit(*dialog, p_Scene, "a.0001");
        if (*range) { // else the first product has not read the scene yet
            EXPECT_EQ(Submit(*dialog)->Get(p_Scene), "pattern of a.0001");
            Edit(*dialog, k_Frames, range);
        }
        ChooseProduct(*dialog, other->GetType());
        const auto job = Submit(*dialog);
        EXPECT_EQ(job->Type(), other->GetType());
        EXPECT_EQ(job->Get(p_Scene), "a.0001");
        EXPECT_EQ(job->Get("Camera"), "of a.0001");
        EXPECT_EQ(job->Get(k_Frames), *range ? range : "1-9");
        dialog->Destroy();
    }
}

TEST_F(JobWindows, ChooseTheProductThatFollowsFromTheScene)
{
    const UID other = test::InstallProduct({}, UID(/*generate=*/true).ToString());
    const UID type =
        InstallSceneProduct([other](OptionMap& values) { values[p_Type] = other.ToString(); });
    auto* const dialog = new JobDlg(test::NewJob(type, {{p_Status, "7"}}));
    Edit(*dialog, p_Scene, "a");
    EXPECT_EQ(Submit(*dialog)->Type(), other);
    dialog->Destroy();
}

TEST_F(JobWindows, ReplaceTextInDetectedImageNames)
{
    struct User : wxModalDialogHook {
        User() { Register(); }
        int Enter(wxDialog* dialog) override
        {
            vector<wxString> texts = {"sh020", "sh010"};
            FindIn(*dialog, [&](wxWindow& window) {
                if (auto* const box = dynamic_cast<wxpComboBox*>(&window)) {
                    box->SetValue(texts.back());
                    texts.pop_back();
                }
                return texts.empty();
            });
            return wxID_OK;
        }
    };
    const UID type = InstallSceneProduct(
        [](OptionMap& values) { values[p_ImageFormat] = values[p_Scene] + ".%d.tif"; });
    auto* const dialog = new JobDlg(test::NewJob(type, {{p_Status, "7"}}));
    Edit(*dialog, p_Scene, "sh010");
    const auto running = SDuplicateJob(*Submit(*dialog, "Submit"), /*copyDistributor=*/false);
    for (const char* name : {p_ImageFormat, p_DetectedFormats})
        running->Set(name, "sh010.%d.tif;/learned/sh010.%d.tif");
    Receive(JobMsg::Create(running));
    {
        User user;
        Press(*dialog, "&Replace...");
    }
    const auto job = Submit(*dialog);
    EXPECT_EQ(job->Get(p_ImageFormat), "sh020.%d.tif");
    EXPECT_EQ(job->Get(p_DetectedFormats), "sh020.%d.tif");
    dialog->Destroy();
}

TEST_F(JobWindows, CopyDetectedImageNamesFromMachinesWithOtherPaths)
{
    Path::AddTranslation({{0, "Z:/show"}, {1, "/mnt/show"}});
    const UID type = InstallSceneProduct([](OptionMap&) {});
    OpenJobCopy(test::NewJob(type,
                             {{p_ImageFormat, "/mnt/show/a%d"},
                              {p_DetectedFormats, "Z:/show/a%d"},
                              {p_SceneFormats, "Z:/show/a%d"}}));
    wxWindow* const dialog = wxTopLevelWindows.GetLast()->GetData();
    const auto job = Submit(*dialog);
    EXPECT_EQ(job->Get(p_ImageFormat), "/mnt/show/a%d");
    EXPECT_EQ(job->Get(p_DetectedFormats), "/mnt/show/a%d");
    dialog->Destroy();
}

TEST_F(JobWindows, SayWhetherTheSceneHasNamedTheImages)
{
    const UID type = InstallSceneProduct([](OptionMap& values) {
        if (values[p_Scene] != "without images")
            values[p_ImageFormat] = values[p_Scene] + ".%d.tif";
    });
    auto* const dialog = new JobDlg(test::NewJob(type, {{p_Status, "0"}}));
    const struct {
        const char *name, *value;
        const char *format, *detected;
    } k_Edits[] = {
        {p_Scene, "a", "a.%d.tif", "a.%d.tif"},
        {p_Scene, "without images", "", ""},
        {p_Scene, "b", "b.%d.tif", "b.%d.tif"},
        {p_ImageFormat, "typed.%d.tif", "typed.%d.tif", ""},
        {p_Scene, "without images", "typed.%d.tif", ""},
    };
    for (const auto& [name, value, format, detected] : k_Edits) {
        Edit(*dialog, name, value);
        const auto job = Submit(*dialog);
        // The next window has the values of the last job.
        auto* const next = new JobDlg;
        for (const auto& each : {job, Submit(*next)}) {
            EXPECT_EQ(each->Get(p_ImageFormat), format) << value;
            EXPECT_EQ(each->Get(p_DetectedFormats), detected) << value;
        }
        next->Destroy();
    }
    Submit(*dialog, "Submit");
    Edit(*dialog, p_Scene, "c");
    EXPECT_EQ(Submit(*dialog, "Update")->Get(p_DetectedFormats), "c.%d.tif");
    const auto copy = Submit(*dialog, "Su&bmit Copy");
    EXPECT_EQ(copy->Get(p_ImageFormat), "c.%d.tif");
    EXPECT_EQ(copy->Get(p_DetectedFormats), "c.%d.tif");
    EXPECT_EQ(LatestRepeated(p_SceneFormats), "c.%d.tif");
    dialog->Destroy();
}

TEST_F(JobWindows, KeepThePoolOfAJobWhenItIsDeleted)
{
    const UID pool(/*generate=*/true);
    const auto pools = PoolMsg::Create();
    pools->m_Pools[pool] = "fast";
    Receive(pools);
    const auto parameter = JobFactory::GetProduct(m_Type)->GetParam(p_Pool);
    wxFrame frame(nullptr, wxID_ANY, "Job");
    const PropertyEditor* const editor = PropertyEditor::Create(
        &frame, parameter, pool.ToString(), 200, {.section = "Job", .commit = {}});
    ASSERT_TRUE(editor);
    Receive(DeletePoolMsg::Create(pool));
    EXPECT_FALSE(editor->HasChanged());
}

TEST_F(JobWindows, AskBeforeTheySubmitToAMissingPool)
{
    const UID night(/*generate=*/true);
    const auto pools = PoolMsg::Create();
    pools->m_Pools[night] = "night";
    Receive(pools);
    const String deleted = UID(/*generate=*/true).ToString();

    struct User : wxModalDialogHook {
        User() { Register(); }
        int Enter(wxDialog* dialog) override
        {
            ++questions;
            FindIn(*dialog, [this](wxWindow& window) {
                auto* const selector = dynamic_cast<PoolSelector*>(&window);
                if (selector)
                    selector->SelectPool(choice);
                return selector != nullptr;
            });
            return answer;
        }
        UID choice;
        int answer = wxID_OK;
        int questions = 0;
    } user;
    user.choice = night;

    const auto submit = [&](const String& pool) {
        auto* const dialog =
            new JobDlg(NewJob({{p_Name, "shot"}, {p_Pool, pool}, {p_Status, "7"}}));
        DiscardSent();
        Press(*dialog, "Submit");
        dialog->Destroy();
        const auto sent = TakeSent<JobMsg>();
        return sent.empty() ? String("nothing") : sent[0]->m_Job->Pool().ToString();
    };
    EXPECT_EQ(submit(night.ToString()), night.ToString());
    const String engine = AddEngine()->ID().ToString();
    EXPECT_EQ(submit(engine), engine);
    EXPECT_EQ(submit(UID::Null.ToString()), UID::Null.ToString());
    EXPECT_EQ(user.questions, 0);

    EXPECT_EQ(submit(deleted), night.ToString());
    user.answer = wxID_IGNORE;
    EXPECT_EQ(submit(deleted), deleted);
    user.answer = wxID_CANCEL;
    EXPECT_EQ(submit(deleted), "nothing");
    MasterSettings::SetOptions("Distribution", {{"UseWholeSystem", "no"}});
    EXPECT_EQ(submit(UID::Null.ToString()), "nothing");
    EXPECT_EQ(user.questions, 4);
    MasterSettings::Clear();

    user.answer = wxID_OK;
    auto* const dialog = new JobDlg(AddJob({{p_Name, "shot"}, {p_Pool, deleted}})->GetJob());
    for (const auto& [button, pool] :
         {std::pair{"Su&bmit Copy", night.ToString()}, {"Update", deleted}}) {
        DiscardSent();
        Press(*dialog, button);
        const auto sent = TakeSent<JobMsg>();
        ASSERT_EQ(sent.size(), 1u) << button;
        EXPECT_EQ(sent[0]->m_Job->Pool().ToString(), pool) << button;
    }
    dialog->Destroy();
}

TEST_F(JobWindows, ChooseThePoolThatTheirOpenListShows)
{
    const UID second(/*generate=*/true);
    const auto addPool = [](const UID& id, const char* name) {
        const auto pools = PoolMsg::Create();
        pools->m_Pools[id] = name;
        Receive(pools);
    };
    addPool(UID(/*generate=*/true), "m");
    addPool(second, "n");
    auto* const selector =
        test::ShowInFrame([](wxFrame* frame) { return new PoolSelector(frame); });
    wxUIActionSimulator().MouseMove(wxGetDisplaySize().x - 1,
                                    wxGetDisplaySize().y - 1); // off the list
    selector->SetFocus();
    selector->Popup();
    ASSERT_TRUE(test::PumpUntil([&] { return selector->IsPopupShown(); }));
    for (unsigned i = 0; selector->GetString(i) != "n"; i++)
        test::Press(WXK_DOWN);
    const UID added(/*generate=*/true);
    addPool(added, "a");
    test::Press(WXK_RETURN);
    EXPECT_TRUE(test::PumpUntil([&] { return selector->FindString("a") != wxNOT_FOUND; }));
    EXPECT_EQ(selector->GetPool(), second);
    wxGetTopLevelParent(selector)->Destroy();
}

TEST_F(JobWindows, AskBeforeTheyDiscardEdits)
{
    AddEngine();
    const wxWeakRef<JobDlg> dialog = new JobDlg(NewJob({{p_Name, "shot"}, {p_Status, "0"}}));
    const auto tickFirstEngine = [&](bool checked) {
        EXPECT_TRUE(FindIn(*dialog, [&](wxWindow& window) {
            auto* const list = dynamic_cast<wxpCheckListBox*>(&window);
            if (list && list->GetCount() > 0)
                list->Check(0, checked);
            return list && list->GetCount() > 0;
        }));
    };
    test::CountedMessages messages;
    messages.answer = wxID_CANCEL;
    Type(*dialog, p_Name, "shot 2");
    EXPECT_FALSE(dialog->Close());
    Press(*dialog, "Cancel");
    EXPECT_FALSE(JobDlg::MayCloseAll());
    EXPECT_EQ(messages.count, 3);
    ASSERT_FALSE(dialog->IsBeingDeleted());

    Press(*dialog, "Submit");
    tickFirstEngine(true);
    EXPECT_FALSE(dialog->Close());
    EXPECT_EQ(messages.count, 4);
    tickFirstEngine(false);
    EXPECT_TRUE(JobDlg::MayCloseAll());
    EXPECT_TRUE(dialog->Close());
    EXPECT_EQ(messages.count, 4);
}

TEST_F(JobWindows, CloseWithoutAQuestionIfOtherProductsReadTheSubmittedScene)
{
    const UID type = InstallSceneProduct(
        [](OptionMap& values) { values[p_Scene] = "pattern of " + values[p_Scene]; });
    const auto other = test::NewProduct(type.ToString());
    AddRows(*other,
            std::array{ParameterRow{.name = p_Scene, .flags = Parameter::JobParameter},
                       ParameterRow{.name = k_Frames, .flags = Parameter::JobParameter}});
    other->SetAutoDetectStrings({{p_Scene, {{k_Frames, "of $(Scene)"}}}});
    JobFactory::InstallProduct(other);

    auto* const dialog = new JobDlg(test::NewJob(type, {{p_Status, "7"}}));
    Edit(*dialog, p_Scene, "a");
    const auto job = Submit(*dialog, "Submit");
    job->SetFinished();
    Receive(JobMsg::Create(job));
    const test::CountedMessages messages;
    ChooseProduct(*dialog, other->GetType());
    EXPECT_TRUE(test::PumpUntil([&] { return GetShown(*dialog, k_Frames) == "of a"; }));
    EXPECT_TRUE(JobDlg::MayCloseAll());
    ChooseProduct(*dialog, type);
    EXPECT_TRUE(test::PumpUntil([&] { return GetShown(*dialog, p_Scene) == "pattern of a"; }));
    EXPECT_TRUE(JobDlg::MayCloseAll());
    EXPECT_EQ(messages.count, 0);
    dialog->Destroy();
}

TEST_F(JobWindows, CloseWithoutAQuestionIfNothingWasEntered)
{
    const test::ModulesDirectory modules;
    modules.Write("Maya.ini", "");
    modules.InstallProducts();
    auto* const dialog = new JobDlg;
    const test::CountedMessages messages;
    for (const UID& type : JobFactory::ListProducts()) {
        ChooseProduct(*dialog, type);
        EXPECT_TRUE(JobDlg::MayCloseAll()) << dialog->GetTitle();
        EXPECT_EQ(messages.count, 0) << dialog->GetTitle();
    }
    dialog->Destroy();
}

TEST_F(JobWindows, BeginWithAnotherProductIfTheLatestWasRemoved)
{
    const UID type = test::InstallProduct({}, "Removed");
    auto* dialog = new JobDlg;
    ChooseProduct(*dialog, type);
    Type(*dialog, p_Name, "shot");
    Press(*dialog, "Submit");
    dialog->Destroy();

    const auto message = ProductMsg::Create(JobFactory::GetProduct(type));
    message->m_Removed = true; // but still has a job
    Receive(message);
    dialog = new JobDlg;
    EXPECT_FALSE(dialog->GetTitle().Contains("Removed"));
    dialog->Destroy();
}

TEST_F(JobWindows, FillThemselvesWhenTheFirstProductsArrive)
{
    for (const UID& type : JobFactory::ListProducts())
        Receive(RemoveProductMsg::Create(type));
    ASSERT_TRUE(JobFactory::ListProducts().empty());
    wxWeakRef<JobDlg> dialog;
    {
        test::CountedMessages messages;
        dialog = new JobDlg;
        EXPECT_TRUE(test::PumpUntil([&] { return messages.count == 1; })); // "No Products"
    }
    test::InstallProduct();
    Receive(EndProductsMsg::Create());

    Type(*dialog, p_Name, "shot 8");
    DiscardSent();
    Press(*dialog, "Submit");
    const auto sent = TakeSent<JobMsg>();
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_EQ(sent[0]->m_Job->Name(), "shot 8");
    dialog->Destroy();
}

TEST_F(JobWindows, SayWhenThereIsNoConnection)
{
    const LatestMessage message;
    auto* const dialog = new JobDlg(NewJob({{p_Name, "shot"}, {p_Status, "7"}}));
    ProductManager::ResetProducts();
    Press(*dialog, "Submit");
    EXPECT_TRUE(message.text.Contains("no connection")) << message.text;
    EXPECT_TRUE(dialog->GetTitle().StartsWith("New Job: shot")) << dialog->GetTitle();
    dialog->Destroy();
}

TEST_F(JobWindows, LoadedJobsBelongToTheirUser)
{
    const std::string file = test::Folder() + "/shots.pj";
    const std::string type = "]\nType=" + m_Type.ToString() + "\n";
    test::Fill(file,
               "[00000000-0000-0000-0000-000000000001" + type
                   + "[00000000-0000-0000-0000-000000000002" + type + "Creator=Ann\n");
    DiscardSent();
    LoadJobFile(Path(file), /*submit=*/true);
    vector<String> creators;
    for (const std::shared_ptr<JobMsg>& message : TakeSent<JobMsg>())
        creators.push_back(message->m_Job->Creator());
    EXPECT_THAT(creators, UnorderedElementsAre(GetCreator(), "Ann"));
}

TEST_F(JobWindows, StartNewJobsWithTheirUserAndWithoutOldDependencies)
{
    const auto job = AddJob({{p_Name, "shot"},
                             {p_Creator, "Ann"},
                             {p_StartAfter, "4102444800000"},
                             {p_Status, SFormat("%d", JobStatus::Paused)},
                             {p_WaitForJobID, UID(/*generate=*/true).ToString()}});
    const auto submit = [this](JobDlg& dialog, const char* button) {
        DiscardSent();
        Press(dialog, button);
        const auto sent = TakeSent<JobMsg>();
        EXPECT_EQ(sent.size(), 1u);
        dialog.Destroy();
        return sent.at(0)->m_Job;
    };
    EXPECT_EQ(submit(*new JobDlg(job->GetJob()), "Su&bmit Copy")->Creator(), GetCreator());
    auto* const editor = new JobDlg(job->GetJob());
    Type(*editor, p_Note, "edited");
    EXPECT_EQ(submit(*editor, "Update")->Creator(), "Ann");

    const auto fresh = submit(*new JobDlg, "Submit");
    EXPECT_EQ(fresh->Note(), "edited") << "it does not come from the last job";
    EXPECT_EQ(fresh->Creator(), GetCreator());
    EXPECT_FALSE(fresh->IsPaused());
    EXPECT_EQ(fresh->StartAfter(), Time());
    EXPECT_TRUE(fresh->GetDependencies().empty());

    auto* const copy = new JobDlg;
    copy->ShowCopyOf(*job->GetJob());
    const auto copied = submit(*copy, "Submit");
    EXPECT_EQ(copied->Creator(), GetCreator());
    EXPECT_TRUE(copied->IsPaused());
    EXPECT_EQ(copied->GetDependencies().size(), 1u);

    auto* const saved = new JobDlg;
    saved->ShowCopyOf(*job->GetJob());
    Press(*saved, "Save as Default");
    saved->Destroy();
    auto* const reset = new JobDlg;
    Press(*reset, "Reset to Default");
    EXPECT_EQ(submit(*reset, "Submit")->GetDependencies().size(), 1u) << "the user has saved it";

    auto* const typed = new JobDlg;
    Type(*typed, p_Creator, "Bob");
    Press(*typed, "Submit");
    EXPECT_EQ(submit(*typed, "Su&bmit Copy")->Creator(), "Bob");
}

TEST_F(JobWindows, SubmitNothingOnceTheMasterForbidsIt)
{
    auto* const dialog = new JobDlg(NewJob({{p_Status, "7"}}));
    auto* const editor = new JobDlg(AddJob()->GetJob());
    const std::string file = test::Folder() + "/forbidden.pj";
    test::Fill(file, "[00000000-0000-0000-0000-000000000001]\nType=" + m_Type.ToString() + "\n");
    MasterSettings::SetRestrictions({{"Submit Job", true}, {"Change Job", true}});
    const test::CountedMessages messages;
    DiscardSent();
    Press(*dialog, "Submit");
    Press(*editor, "Update");
    LoadJobFile(Path(file), /*submit=*/true);
    EXPECT_EQ(messages.count, 3);
    EXPECT_THAT(TakeAllSent(), IsEmpty());
    MasterSettings::Clear();
    dialog->Destroy();
    editor->Destroy();
}

TEST_F(JobWindows, ShowTheFirstLoadedJobAboveTheOthers)
{
    const std::string render = "00000000-0000-0000-0000-000000000001";
    const std::string type = "]\nType=" + m_Type.ToString() + "\nName=";
    const std::string file = test::Folder() + "/chain.pj";
    test::Fill(file,
               "[" + render + type + "render\n[00000000-0000-0000-0000-000000000002" + type
                   + "comp\nWaitForJobID=" + render + "\n[00000000-0000-0000-0000-000000000003"
                   + type + "notes\n");
    auto* const loading = new JobDlg;
    {
        FileChooser user(file);
        Press(*loading, "&Load from File");
    }
    EXPECT_EQ(GetShown(*loading, p_Name), "render");
    loading->Destroy();

    LoadJobFile(Path(file), /*submit=*/false);
    for (const char* const name : {"render", "comp", "notes"}) {
        auto* const window = dynamic_cast<JobDlg*>(wxTopLevelWindows.GetLast()->GetData());
        ASSERT_TRUE(window);
        EXPECT_TRUE(window->GetTitle().Contains(name)) << window->GetTitle();
        delete window;
    }
}

TEST_F(JobWindows, OpenAFileWithoutTheValuesThatCannotBeRead)
{
    const std::string file = test::Folder() + "/typed.pj";
    test::Fill(file,
               "[00000000-0000-0000-0000-000000000001]\nType=" + m_Type.ToString()
                   + "\nName=typed\nStatus=Paused\nPool=nihgt\nStartAfter=2027/01/31\n");
    auto* const parent = new JobDlg; // of the messages
    const test::CountedMessages messages;
    DiscardSent();
    LoadJobFile(Path(file), /*submit=*/true);
    EXPECT_EQ(messages.count, 1);
    EXPECT_THAT(TakeAllSent(), IsEmpty());

    LoadJobFile(Path(file), /*submit=*/false);
    EXPECT_EQ(messages.count, 2);
    auto* const window = dynamic_cast<JobDlg*>(wxTopLevelWindows.GetLast()->GetData());
    ASSERT_TRUE(window);
    Press(*window, "Submit");
    const auto sent = TakeSent<JobMsg>();
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_EQ(sent[0]->m_Job->Name(), "typed");
    EXPECT_TRUE(sent[0]->m_Job->IsPaused());
    EXPECT_EQ(sent[0]->m_Job->StartAfter(), Time(2027, 1, 31, 0, 0, 0, 0).ConvertToUTC());
    window->Destroy();
    parent->Destroy();
}

TEST_F(JobWindows, OpenManyLoadedJobsOnlyAfterAQuestion)
{
    std::string content;
    for (int i = 0; i < 51; i++)
        content += SFormat("[%08x-0000-0000-0000-000000000000]\nType=%s\n", i + 1,
                           m_Type.ToString().c_str());
    const std::string file = test::Folder() + "/many.pj";
    test::Fill(file, content);
    test::CountedMessages messages;
    messages.answer = wxID_NO;
    const size_t windows = wxTopLevelWindows.size();
    LoadJobFile(Path(file), /*submit=*/false);
    EXPECT_EQ(messages.count, 1);
    EXPECT_EQ(wxTopLevelWindows.size(), windows);
}

TEST_F(JobWindows, OfferToSubmitAJobThatTheFarmDoesNotHave)
{
    auto* const dialog = new JobDlg(NewJob({{p_Name, "from a file"}}));
    EXPECT_TRUE(dialog->GetTitle().StartsWith("New Job: from a file")) << dialog->GetTitle();
    DiscardSent();
    Press(*dialog, "Submit");
    EXPECT_EQ(TakeSent<JobMsg>().size(), 1u);
    EXPECT_TRUE(dialog->GetTitle().StartsWith("Edit Job: from a file")) << dialog->GetTitle();
    dialog->Destroy();
}

TEST_F(JobWindows, RepeatOnlyAJobThatTheUserHasChosen)
{
    RepeatFile& file = RepeatFile::Get();
    file.LoadJobs();
    file.PushJob(*NewJob({{p_Name, "shot 1"}}));
    auto* const dialog = new RepeatDlg(nullptr, /*modal=*/false);
    const auto canRepeat = [&] {
        return FindIn(*dialog, [](wxWindow& window) {
            return window.GetLabel() == "Repeat" && window.IsEnabled();
        });
    };
    EXPECT_FALSE(canRepeat());
    Select(*dialog, "shot 1  :  ");
    EXPECT_TRUE(canRepeat());

    file.PushJob(*NewJob({{p_Name, "shot 2"}}));
    RepeatDlg::UpdateList();
    EXPECT_FALSE(canRepeat()) << "another job has taken the place of the chosen one";
    dialog->Destroy();
}

}
