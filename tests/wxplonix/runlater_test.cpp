#include <wx/runlater.h>

#include <thread>

#include <wx/frame.h>

#include "support/gui.h"

using namespace plonix;

namespace {

using RunLater = test::Gui;

TEST_F(RunLater, RunsResultsOnTheGuiThreadUnlessTheirWindowHasClosed)
{
    auto* open = new wxFrame(nullptr, wxID_ANY, "Open");
    auto* closed = new wxFrame(nullptr, wxID_ANY, "Closed");
    vector<int> results;
    std::thread([&, open = WindowRef(open), closed = WindowRef(closed)] {
        CallInWindow(open, [&] { results.push_back(wxThread::IsMain() ? 1 : 0); });
        CallInWindow(closed, [&] { results.push_back(2); });
        CallInWindow(open, [&] { results.push_back(3); });
    }).join();
    closed->Destroy();

    EXPECT_TRUE(test::PumpUntil([&] { return results.size() >= 2; }));
    EXPECT_EQ(results, (vector<int>{1, 3}));
}

}
