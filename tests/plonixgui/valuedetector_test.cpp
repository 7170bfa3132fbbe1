#include <future>
#include <thread>

#include <wx/dialog.h>
#include <wx/frame.h>
#include <wx/runlater.h>
#include <wx/wxplonixdlg.h>

#include <plonixlib/testjobs.h>
#include <support/application.h>

#include "jobs/valuedetector.h"
#include "support/gui.h"

using namespace plonix;

namespace {

using ValueDetection = test::Gui;

/// A result can replace the editor that has opened the dialog.
TEST_F(ValueDetection, WaitsForTheEndOfADialog)
{
    std::promise<void> end;
    struct Scene : test::TestJob {};
    const UID type = test::InstallProduct<Scene>();
    JobFactory::InstallClass(
        typeid(Scene).name(), [](const UID&) { return std::make_shared<Scene>(); },
        [&end](const UID&, const String&, OptionMap&) { end.set_value_at_thread_exit(); });

    wxFrame frame(nullptr, wxID_ANY, "Job");
    ValueDetector detector(frame);
    std::string calls;
    detector.Start({.id = 1, .type = type, .source = p_Name, .values = {}, .kept = {}},
                   [&](const DetectedValues&) { calls += "apply "; });
    detector.WhenDone([&] { calls += "done"; });
    EXPECT_FALSE(wxPlonixDlg::IsModalShown());
    wxDialog dialog(&frame, wxID_ANY, "Discard?");
    std::thread user([&, window = WindowRef(&frame)] {
        end.get_future().wait();
        CallInWindow(window, [&] { dialog.CallAfter([&] { dialog.EndModal(wxID_NO); }); });
    });
    dialog.ShowModal();
    user.join();
    EXPECT_EQ(calls, "");
    EXPECT_TRUE(detector.IsBusy());
    EXPECT_TRUE(test::PumpUntil([&] { return calls == "apply done"; })) << calls;
}

}
