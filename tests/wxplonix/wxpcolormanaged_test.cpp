#include "themed.h"

#include <wx/wxppanel.h>
#include <wx/wxpstatictext.h>

namespace {

using namespace plonix;

using ColorManaged = test::Themed;

TEST_F(ColorManaged, TakesTheNamesOfItsParentOnce)
{
    auto* panel = new wxpPanel(m_Panel);
    EXPECT_EQ(panel->GetBGColor(), ColorName::WindowBG);

    panel->SetBGColor(ColorName::Header);
    const auto* text = new wxpStaticText(panel, wxID_ANY, "Text");
    panel->SetBGColor(ColorName::WindowBGLighter);
    EXPECT_EQ(text->GetBGColor(), ColorName::Header);
    EXPECT_EQ(text->GetBackgroundColour(), wxpGetColor(ColorName::Header));
}

TEST_F(ColorManaged, HasOtherColorsWhileDisabled)
{
    auto* panel = new wxpPanel(m_Panel);
    panel->Enable(false);
    panel->RefreshColors();
    EXPECT_EQ(panel->GetForegroundColour(), wxpGetColor(ColorName::TextGrey));
    EXPECT_EQ(panel->GetBackgroundColour(), wxColour(142, 142, 142));
}

TEST_F(ColorManaged, FollowsANewScheme)
{
    auto* panel = new wxpPanel(m_Panel);
    auto* text = new wxpStaticText(panel, wxID_ANY, "Text");
    text->SetBGColor(ColorName::WindowBGDarker, -20);
    wxpSetColorScheme(ColorScheme::Darker);
    EXPECT_EQ(panel->GetBackgroundColour(), wxColour(32, 32, 32));
    EXPECT_EQ(text->GetBackgroundColour(), *wxBLACK);
}

}
