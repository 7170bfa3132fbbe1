#pragma once

#include "support/display.h"

#include <gtest/gtest.h>
#include <wx/app.h>
#include <wx/evtloop.h>
#include <wx/init.h>
#include <wx/modalhook.h>
#include <wx/timer.h>
#include <wx/window.h>

#include <chrono>
#include <functional>

// The sanitizers call these. GTK and its libraries are not instrumented and keep some caches. Never
// suppress libgtk or libglib: every event handler is called from there.
extern "C" {
[[gnu::used]] inline const char* __asan_default_options()
{
    return "fast_unwind_on_malloc=0";
}
[[gnu::used]] inline const char* __lsan_default_suppressions()
{
    return "leak:libfontconfig\nleak:libgio\nleak:gtk_window_activate_key\n"
           "leak:wxDropSource::DoDragDrop\n";
}
[[gnu::used]] inline const char* __tsan_default_options()
{
    return "ignore_noninstrumented_modules=1";
}
}

/// Runs windows in a test, whose body is the main thread of a graphical program.
namespace test {

/// Starts the toolkit on a private display, and calls the OnInit of `application`. Both last until
/// the process exits.
inline void StartGui(wxApp* application)
{
    static char name[] = "test";
    static char* arguments[] = {name, nullptr};
    int count = 1;

    StartDisplay();
    wxApp::SetInstance(application);
    ASSERT_TRUE(wxEntryStart(count, arguments));
    wxEventLoopBase::SetActive(new wxGUIEventLoop);
    ASSERT_TRUE(application->CallOnInit());
}

/// Runs an event loop until `condition` holds. Returns false if it still does not after two minutes.
inline bool PumpUntil(const std::function<bool()>& condition)
{
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::minutes(2);
    wxGUIEventLoop loop;
    wxTimer timer;
    timer.Bind(wxEVT_TIMER, [&](wxTimerEvent&) {
        if (condition() || std::chrono::steady_clock::now() > deadline)
            loop.Exit();
    });
    timer.Start(1);
    loop.Run();
    return condition();
}

/// Counts message boxes and closes them at once.
class CountedMessages final : public wxModalDialogHook {
public:
    CountedMessages() { Register(); }

    int count = 0;
    int answer = wxID_OK;

private:
    int Enter(wxDialog*) override
    {
        ++count;
        return answer;
    }
};

/// A fixture for tests of single windows, which need no application of their own. Failed assertions
/// of the toolkit fail the test.
class Gui : public testing::Test {
protected:
    void SetUp() override
    {
        if (!wxTheApp)
            StartGui(new Application);
    }

private:
    struct Application final : wxApp {
        bool OnInit() override { return true; }
        void OnAssertFailure(const wxChar* file, int line, const wxChar* function,
                             const wxChar* condition, const wxChar* message) override
        {
            ADD_FAILURE_AT(wxString(file).utf8_str(), line)
                << wxString(function) << ": " << wxString(condition) << ": " << wxString(message);
        }
    };
};

}
