#include "support/gui.h"

#include <wx/frame.h>

namespace {

using Window = test::Gui;

TEST_F(Window, OpensOnThePrivateDisplay)
{
    auto* frame = new wxFrame(nullptr, wxID_ANY, "Window");
    frame->Show();
    EXPECT_TRUE(test::PumpUntil([&] { return frame->IsActive(); }));
}

}
