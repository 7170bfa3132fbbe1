#pragma once

#include "look/wxprenderer.h"
#include "support/application.h"
#include "support/input.h"

#include <wx/panel.h>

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
        m_Frame->SetMinSize(wxSize(300, 200));
        m_Panel = new wxPanel(m_Frame);
    }

    /// Call this after the controls have been created.
    void Show() { test::Show(*m_Frame); }

    wxFrame* m_Frame = nullptr;
    wxPanel* m_Panel = nullptr;
};

}
