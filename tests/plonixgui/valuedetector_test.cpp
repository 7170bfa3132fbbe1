#include <wx/dialog.h>
#include <wx/frame.h>
#include <wx/timer.h>
#include <wx/wxplonixdlg.h>

#include <plonix/jobnames.h>
#include <plonixlib/testjobs.h>
#include <support/application.h>

#include "jobs/valuedetector.h"
#include "support/gui.h"

using namespace plonix;

namespace {

using ValueDetection = test::Gui;

TEST_F(ValueDetection, DoesNotEndTheWaitDuringAQuestion)
{
    wxFrame frame(nullptr, wxID_ANY, "Job");
    ValueDetector detector(frame);
    bool done = false;
    EXPECT_FALSE(wxPlonixDlg::IsModalShown());

    detector.Start(
        {.id = 1, .type = test::InstallProduct(), .source = p_Name, .values = {}, .kept = {}},
        [](const DetectedValues&) {});
    detector.WhenDone([&] { done = true; });
    wxDialog question(&frame, wxID_ANY, "Discard?");
    wxTimer answer;
    answer.Bind(wxEVT_TIMER, [&](wxTimerEvent&) {
        if (detector.IsBusy())
            return;
        answer.Stop();
        question.EndModal(wxID_NO);
    });
    answer.Start(1);
    question.ShowModal();
    EXPECT_FALSE(done);
    EXPECT_TRUE(test::PumpUntil([&] { return done; }));
}

}
