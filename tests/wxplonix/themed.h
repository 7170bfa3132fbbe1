#pragma once

#include "look/wxprenderer.h"
#include "support/application.h"
#include "support/gui.h"

#include <wx/frame.h>
#include <wx/panel.h>
#include <wx/uiaction.h>

namespace test {

/// A fixture with an open window for themed controls, which real clicks and keys can reach.
class Themed : public Gui {
protected:
    void SetUp() override
    {
        Gui::SetUp();
        wxRendererNative::Get(); // the first call would replace ours
        delete wxRendererNative::Set(new plonix::wxpRenderer);
        m_Frame = new wxFrame(nullptr, wxID_ANY, "Themed", wxPoint(0, 0), wxSize(600, 400));
        m_Panel = new wxPanel(m_Frame);
    }

    /// Call this after the controls have been created.
    void Show()
    {
        m_Frame->Show();
        // The toolkit shows the first frame of a process with a tiny size at first.
        ASSERT_TRUE(
            PumpUntil([this] { return m_Frame->IsActive() && m_Panel->GetSize().x > 500; }));
    }

    /// Clicks into the middle of the window, or `fromLeft` pixels from its left edge.
    void Click(const wxWindow* window, int fromLeft = -1, int fromTop = -1)
    {
        const wxRect area = window->GetScreenRect();
        wxPoint point(area.x + area.width / 2, area.y + area.height / 2);
        if (fromLeft >= 0)
            point.x = area.x + fromLeft;
        if (fromTop >= 0)
            point.y = area.y + fromTop;
        wxUIActionSimulator input;
        input.MouseMove(point);
        input.MouseClick();
    }

    void Press(int key) { wxUIActionSimulator().Char(key); }

    wxFrame* m_Frame = nullptr;
    wxPanel* m_Panel = nullptr;
};

}
