#include "themed.h"

#include <wx/dcclient.h>
#include <wx/dcmemory.h>
#include <wx/sizer.h>

#include <plonix/plonixapp.h>
#include <wx/wxbarhistoryctrl.h>
#include <wx/wxexpandablepanel.h>
#include <zelk/optionsfile.h>

namespace {

using namespace plonix;

class Panels : public test::Themed {};

class Details : public wxExpandablePanel {
public:
    explicit Details(wxWindow* parent) : wxExpandablePanel(parent, wxVERTICAL)
    {
        m_OptionSection = "Setup";
        m_OptionKey = "Expand Details";
        m_ClosedLabel = "Show more";
        m_OpenLabel = "Show less";
        CreateInfrastructure("Details", /*withButton=*/true);
        content = new wxPanel(this);
        ExpandableSizer()->Add(content);
        Expand();
    }

    wxWindow* content;
};

TEST_F(Panels, ExpandAtAClickOnButtonOrLabel)
{
    auto* details = new Details(m_Panel);
    details->SetSize(300, 200);
    Show();
    EXPECT_FALSE(details->content->IsShown());

    wxUIActionSimulator input;
    bool expanded = false;
    for (const char* name : {"staticText", "button"}) {
        const wxWindow* target = details->FindWindow(name);
        ASSERT_TRUE(target) << name;
        const wxRect place = target->GetScreenRect();
        input.MouseMove(place.GetPosition() + place.GetSize() / 2);
        input.MouseClick();
        expanded = !expanded;
        EXPECT_TRUE(test::PumpUntil([&] { return details->IsExpanded() == expanded; })) << name;
        EXPECT_EQ(details->content->IsShown(), expanded);
        EXPECT_EQ(details->FindWindow("staticText")->GetLabel(),
                  expanded ? "Show less" : "Show more");
        EXPECT_EQ(PlonixApp::GetOptions().GetValue("Setup", "Expand Details", !expanded), expanded);
    }
}

/// Returns the colors of the window's pixels.
wxImage PictureOf(wxWindow* window)
{
    wxClientDC screen(window);
    wxBitmap bitmap(window->GetClientSize());
    wxMemoryDC dc(bitmap);
    dc.Blit(wxPoint(), window->GetClientSize(), &screen, wxPoint());
    dc.SelectObject(wxNullBitmap);
    return bitmap.ConvertToImage();
}

wxColour ColorAt(const wxImage& image, int x, int y)
{
    return wxColour(image.GetRed(x, y), image.GetGreen(x, y), image.GetBlue(x, y));
}

TEST_F(Panels, BarHistoryShowsTheValuesOfAControlWithAFixedSize)
{
    auto* graph = new wxBarHistoryCtrl(m_Panel, wxID_ANY, wxPoint(0, 0), wxSize(100, 40));
    Show();
    graph->SetBounds(0, 100, /*refresh=*/false);
    graph->SetMidBound(50, /*refresh=*/false);
    for (const unsigned int value : {10, 20, 30})
        graph->PushValue(value);
    wxMouseEvent enter(wxEVT_ENTER_WINDOW);
    graph->HandleWindowEvent(enter);
    EXPECT_TRUE(graph->GetToolTipText().Contains("Average:\t20")) << graph->GetToolTipText();

    const wxColour tip(0, 255, 0);
    EXPECT_TRUE(test::PumpUntil([&] { return ColorAt(PictureOf(graph), 29, 20) == tip; }));
}

}
