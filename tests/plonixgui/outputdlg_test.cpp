#include <wx/display.h>
#include <wx/weakref.h>

#include <wx/wxtextlinectrl.h>

#include "farm/windows.h"
#include "findwindow.h"
#include "support/application.h"
#include "support/gui.h"

using namespace plonix;

namespace {

using OutputWindow = test::Gui;

TEST_F(OutputWindow, IsAsWideAsItsReportIfTheDisplayIs)
{
    const wxRect display = wxDisplay().GetClientArea();
    for (const int letters : {10, 150, 1000}) {
        OpenReport("Report", String('M', letters));
        const wxWeakRef<wxWindow> window = wxTopLevelWindows.back();
        wxTextLineCtrl* text = nullptr;
        test::FindIn(*window, [&text](wxWindow& child) {
            text = dynamic_cast<wxTextLineCtrl*>(&child);
            return text != nullptr;
        });
        ASSERT_TRUE(text);
        EXPECT_TRUE(test::PumpUntil([&] {
            const int visible = display.Intersect(text->GetScreenRect()).width;
            return visible >= std::min(text->GetTextWidth(), display.width * 9 / 10);
        })) << letters;
        window->Close();
        EXPECT_TRUE(test::PumpUntil([&] { return !window; }));
    }
    OpenReport("Report", "short");
    EXPECT_LT(wxTopLevelWindows.back()->GetSize().x, display.width * 9 / 10);
}

}
