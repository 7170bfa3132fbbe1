#include "mainwindow.h"

#include <filesystem>

#include <plonix/plonixapp.h>
#include <plonix/processnames.h>
#include <plonix/rendernames.h>
#include <support/application.h>
#include <support/files.h>
#include <support/gui.h>
#include <support/rememberedfile.h>
#include <support/sandbox.h>
#include <wx/wxplonixapp.h>

#include "plonixlib/distributedjobs.h"

namespace plonix {
namespace {

namespace fs = std::filesystem;

enum MenuID { k_SelectBad = 1002, k_RequeueSelected, k_RequeueBad, k_DeleteSelected, k_DeleteBad };

class MainWindowTest : public test::Gui {
protected:
    using SequenceJob = test::JobWith<SequenceDistributor>;

    void SetUp() override
    {
        Gui::SetUp();
        const auto product = test::NewProduct<SequenceJob>();
        SequenceDistributor::FillProduct(*product);
        for (const char* name : {p_ImageFormat, p_StartDirectory})
            AddRow(*product, {.name = name, .flags = Parameter::JobParameter});
        for (const char* name : {"View Process Output", "Open Frame"})
            product->AddCommand(Command::ForHistory)->SetName(name);
        JobFactory::InstallProduct(product);
        m_Job = test::NewJob(product->GetType(),
                             {{p_Range, "1-9"}, {p_ImageFormat, (m_Frames / "%d.exr").string()}});
        m_Watched = WatchedJob(m_Job->ID());
        m_Window = new MainWindow(m_Watched);
    }
    void TearDown() override
    {
        delete m_Window; // its timer uses the watched job
        fs::remove_all(m_Frames);
    }

    void WriteFrame(int frame, size_t size) const
    {
        test::Fill(m_Frames / (std::to_string(frame) + ".exr"), std::string(size, 'x'));
    }
    bool HasFrame(int frame) const
    {
        return fs::exists(m_Frames / (std::to_string(frame) + ".exr"));
    }

    void Send(wxEventType type, int id = 0) const
    {
        wxCommandEvent event(type, id);
        m_Window->ProcessWindowEvent(event);
    }
    void Report(const Job& job)
    {
        const auto message = JobMsg::Create(SDuplicateJob(job, /*copyDistributor=*/true));
        message->m_WithStatus = true;
        m_Window->ShowJob(m_Watched.Update(*message));
    }
    /// The command waits for the answers to all requests, also to those of earlier passes.
    void AnswerRequests()
    {
        while (!m_Watched.EndAnswer()) {}
        m_Window->OnProgressReported();
    }
    bool AwaitStatus(int field, const char* text) const
    {
        return test::PumpUntil(
            [&] { return m_Window->GetStatusBar()->GetStatusText(field) == text; });
    }

    const fs::path m_Frames = test::Folder() + "/frames";
    std::shared_ptr<Job> m_Job;
    WatchedJob m_Watched;
    MainWindow* m_Window = nullptr;
};

TEST_F(MainWindowTest, CommandsForBadFramesSpareAllOthers)
{
    for (const int frame : {1, 2, 3, 5})
        WriteFrame(frame, 1000);
    for (const int frame : {4, 8})
        WriteFrame(frame, 100);
    fs::create_directories(m_Frames / "7.exr/inside");
    const auto earlier = SDuplicateJob(*m_Job, /*copyDistributor=*/true);
    earlier->SetParameter(p_WorkFinished, "1-8");

    Send(wxPLONIX_CONNECT_EVENT);
    Report(*earlier);
    ASSERT_TRUE(AwaitStatus(1, "3 Missing"));
    ASSERT_TRUE(AwaitStatus(2, "2 Too Small"));

    Send(wxEVT_MENU, k_DeleteBad);
    // Frame 8 has been queued again since the last pass, and is being written.
    m_Job->SetParameter(p_WorkFinished, "1-7");
    Report(*m_Job);
    AnswerRequests();
    ASSERT_TRUE(AwaitStatus(1, "4 Missing"));
    for (const int frame : {1, 2, 3, 5, 7, 8})
        EXPECT_TRUE(HasFrame(frame)) << frame;
    EXPECT_FALSE(HasFrame(4));
    EXPECT_TRUE(fs::exists(m_Frames / "7.exr/inside"));

    // Frame 6 has been rendered since it was last checked.
    WriteFrame(6, 1000);
    Send(wxEVT_MENU, k_RequeueBad);
    AnswerRequests();
    ASSERT_TRUE(test::PumpUntil([&] { return m_Watched.Unfinished(Purpose::Render).Has(4); }));
    std::string unfinished;
    for (int frame = 1; frame <= 9; ++frame)
        unfinished += m_Watched.Unfinished(Purpose::Render).Has(frame) ? '1' : '0';
    EXPECT_EQ(unfinished, "000100111");
    EXPECT_THAT(test::Logged(), testing::HasSubstr(" + Requeue range: 4,7\r"));

    Send(wxEVT_MENU, k_SelectBad);
    Send(wxEVT_MENU, k_RequeueSelected);
    EXPECT_THAT(test::Logged(), testing::HasSubstr(" + Requeue range: 4,7-9\r"));
}

TEST_F(MainWindowTest, DeletesOnlyImagesThatAreOddBesideBothNewAndOlderOnes)
{
    // Five frames have been rendered over older images. Frames 1, 3 and 4 are odd only beside the
    // older ones, frame 5 only beside the new ones. Frame 2 is damaged.
    constexpr int k_Sizes[] = {3000, 600, 3000, 3000, 1100, 1000, 1000, 1000, 1000};
    for (int frame = 1; frame <= 9; ++frame)
        WriteFrame(frame, k_Sizes[frame - 1]);
    m_Job->SetParameter(p_WorkFinished, "1-5");
    Send(wxPLONIX_CONNECT_EVENT);
    Report(*m_Job);

    Send(wxEVT_MENU, k_DeleteBad);
    AnswerRequests();
    ASSERT_TRUE(AwaitStatus(1, "1 Missing"));
    for (int frame = 1; frame <= 9; ++frame)
        EXPECT_EQ(HasFrame(frame), frame != 2) << frame;
}

TEST_F(MainWindowTest, DeletesNoImageThatAnotherMachineHasFinished)
{
    for (int frame = 1; frame <= 9; ++frame)
        WriteFrame(frame, frame <= 2 ? 100 : 1000);
    const test::RememberedFile remembered(m_Frames / "2.exr");
    WriteFrame(2, 1000);
    m_Job->SetParameter(p_WorkFinished, "1-9");
    Send(wxPLONIX_CONNECT_EVENT);
    Report(*m_Job);
    ASSERT_TRUE(AwaitStatus(2, "2 Too Small"));

    const auto countPasses = [] {
        const std::string log = test::Logged();
        int passes = 0;
        for (size_t at = 0; (at = log.find("Finished scanning", at)) != log.npos; ++at)
            ++passes;
        return passes;
    };
    const int before = countPasses();
    Send(wxEVT_MENU, k_DeleteBad);
    AnswerRequests();
    // The last pass follows the deletion. Until it ends, threads look up the remembered file.
    EXPECT_TRUE(test::PumpUntil([&] { return countPasses() == before + 2; }));
    EXPECT_FALSE(HasFrame(1));
    EXPECT_TRUE(HasFrame(2));
}

TEST_F(MainWindowTest, ChecksRelativeImagesOnlyInTheStartDirectory)
{
    const fs::path project = m_Frames / "project";
    for (int frame = 1; frame <= 9; ++frame) {
        WriteFrame(frame, frame == 5 ? 100 : 1000);
        test::Fill(project / (std::to_string(frame) + ".exr"),
                   std::string(frame == 7 ? 9 : 999, 'x'));
    }
    const fs::path before = fs::current_path();
    fs::current_path(m_Frames); // the user has started the program here
    m_Job->SetParameter(p_ImageFormat, "%d.exr");
    m_Job->SetParameter(p_WorkFinished, "1-9");
    Send(wxPLONIX_CONNECT_EVENT);
    Report(*m_Job);

    Send(wxEVT_MENU, k_RequeueBad);
    AnswerRequests();
    EXPECT_TRUE(test::PumpUntil([this] {
        Send(wxEVT_MENU, k_DeleteBad); // has no effect until the other command has ended
        AnswerRequests();
        return test::Logged().find("Not deleting %d.exr") != std::string::npos;
    }));
    EXPECT_THAT(test::Logged(), testing::Not(testing::HasSubstr("Requeue range")));

    m_Job->SetParameter(p_StartDirectory, project.string());
    Report(*m_Job);
    Send(wxEVT_MENU, k_DeleteBad);
    AnswerRequests();
    EXPECT_TRUE(AwaitStatus(1, "1 Missing"));
    EXPECT_FALSE(fs::exists(project / "7.exr"));
    EXPECT_TRUE(HasFrame(5) && HasFrame(7));
    fs::current_path(before);
}

TEST_F(MainWindowTest, OffersOnlyCommandsThatItCanRun)
{
    Report(*m_Job);
    EXPECT_TRUE(test::PumpUntil(
        [&] { return m_Window->GetMenuBar()->FindMenuItem("Job", "Open Frame") != wxNOT_FOUND; }));
    EXPECT_EQ(m_Window->GetMenuBar()->FindMenuItem("Job", "View Process Output"), wxNOT_FOUND);
}

}
}
