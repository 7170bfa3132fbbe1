#include "shell/toolbar.h"

#include <algorithm>
#include <cmath>

#include <wx/control.h>
#include <wx/dcbuffer.h>
#include <wx/image.h>
#include <wx/intl.h>
#include <wx/sizer.h>
#include <wx/wrapsizer.h>
#include <wx/wupdlock.h>

#include <plonix/plonixapp.h>
#include <wx/wxpdrawing.h>
#include <wx/wxpstring.h>
#include <zelk/file.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/optionsfile.h>

#include "menus/menubuilder.h"
#include "menus/toolbuttons.h"

namespace plonix {

namespace {

/// An image that cannot be read is empty, so its button can still be clicked.
wxImage LoadImage(const char* name)
{
    const Path file = File::GetAppDir() / "Commands" / name;
    wxImage image;
    if (!wxImage::FindHandler(wxBITMAP_TYPE_PNG))
        wxImage::AddHandler(new wxPNGHandler);
    if (!image.LoadFile(ToWx(file), wxBITMAP_TYPE_PNG)) {
        LogWarning("Cannot read the toolbar image " + file);
        image.Create(64, 64);
        image.InitAlpha();
        std::fill_n(image.GetAlpha(), 64 * 64, 0);
    }
    return image;
}

template <class Change>
wxImage Recolor(const wxImage& source, Change change)
{
    wxImage image = source.Copy(); // other copies would share the pixels
    unsigned char* const data = image.GetData();
    for (int i = 0; i < image.GetWidth() * image.GetHeight(); ++i)
        change(data + 3 * i);
    return image;
}

wxImage Lightened(const wxImage& image)
{
    return Recolor(image, [](unsigned char* rgb) {
        for (int i = 0; i < 3; ++i)
            rgb[i] = wxColour::AlphaBlend(255, rgb[i], 0.25);
    });
}

wxImage Vivid(const wxImage& image)
{
    return Recolor(image, [](unsigned char* rgb) {
        wxImage::HSVValue hsv = wxImage::RGBtoHSV({rgb[0], rgb[1], rgb[2]});
        hsv.saturation = 0.9 * hsv.saturation + 0.1;
        hsv.value = std::sqrt(hsv.value);
        const wxImage::RGBValue vivid = wxImage::HSVtoRGB(hsv);
        rgb[0] = vivid.red;
        rgb[1] = vivid.green;
        rgb[2] = vivid.blue;
    });
}

wxImage Silhouette(const wxImage& image)
{
    const wxColour color = Brighten(wxpGetColor(ColorName::WindowBGDarker), -30);
    const int channels[] = {color.Red(), color.Green(), color.Blue()};
    return Recolor(image, [&channels](unsigned char* rgb) {
        for (int i = 0; i < 3; ++i)
            rgb[i] = std::min(channels[i] + rgb[i] / 10, 255);
    });
}

/// Draws the outline of a raised or sunken rectangle.
void DrawBevel(wxDC& dc, const wxSize& size, bool raised)
{
    const int right = size.x - 1;
    const int bottom = size.y - 1;
    dc.SetPen(ThinPen(wxpGetColor(raised ? ColorName::Light3D : ColorName::Dark3D)));
    dc.DrawLine(0, bottom, 0, 0);
    dc.DrawLine(0, 0, right, 0);
    dc.SetPen(ThinPen(wxpGetColor(raised ? ColorName::Dark3D : ColorName::Light3D)));
    dc.DrawLine(right, 0, right, bottom);
    dc.DrawLine(right, bottom, 0, bottom);
}

void FillBackground(wxDC& dc)
{
    dc.SetBackground(wxBrush(wxpGetColor(ColorName::WindowBG)));
    dc.Clear();
}

}

/// Runs the command with its ID, and follows the command's enabled and checked states.
class wxPlonixToolbar::Button : public wxControl {
public:
    Button(wxWindow* parent, const ToolButton& button)
        : wxControl(parent, button.id, wxDefaultPosition, wxDefaultSize, wxBORDER_NONE),
          m_Image(LoadImage(button.image)),
          m_Toggle(button.toggle)
    {
        SetBackgroundStyle(wxBG_STYLE_PAINT);
        const int side = std::max(32, GetCharHeight() * 185 / 100);
        const wxSize size(side + 2, side + 2);
        SetMinSize(size);
        SetMaxSize(size);
        SetToolTip(wxGetTranslation(button.tooltip));

        Bind(wxEVT_PAINT, [this](wxPaintEvent&) { Paint(); });
        // The pressed window gets the release without a capture. A button that is disabled while it is
        // pressed gets none, so a capture would keep the mouse for ever.
        Bind(wxEVT_LEFT_DOWN, [this](wxMouseEvent&) { SetPressed(true); });
        Bind(wxEVT_LEFT_DCLICK, [this](wxMouseEvent&) { SetPressed(true); });
        Bind(wxEVT_LEFT_UP, [this](wxMouseEvent&) { Release(); });
        const auto repaint = [this](wxEvent& event) {
            event.Skip();
            Refresh();
        };
        Bind(wxEVT_ENTER_WINDOW, repaint);
        Bind(wxEVT_LEAVE_WINDOW, repaint);
        Bind(wxEVT_SYS_COLOUR_CHANGED, repaint);
    }

    bool AcceptsFocus() const override { return false; }

    void DoUpdateWindowUI(wxUpdateUIEvent& event) override
    {
        const bool wasEnabled = IsThisEnabled();
        wxControl::DoUpdateWindowUI(event);
        m_Pressed &= IsThisEnabled();
        const bool checked = event.GetSetChecked() && event.GetChecked();
        if (wasEnabled != IsThisEnabled() || checked != std::exchange(m_Checked, checked))
            Refresh();
    }

private:
    bool HasMouse() const { return GetClientRect().Contains(ScreenToClient(wxGetMousePosition())); }

    void SetPressed(bool pressed)
    {
        m_Pressed = pressed;
        Refresh();
    }

    void Release()
    {
        const bool clicked = m_Pressed && HasMouse();
        SetPressed(false);
        if (!clicked)
            return;

        wxCommandEvent event(wxEVT_MENU, GetId());
        event.SetEventObject(this);
        event.SetInt(!m_Checked);
        HandleWindowEvent(event);
    }

    void Paint()
    {
        wxAutoBufferedPaintDC dc(this);
        FillBackground(dc);

        // Pressed and checked images are shifted by one pixel.
        const bool inside = HasMouse();
        const bool down = (m_Pressed && inside && !m_Toggle) || (m_Checked && !m_Pressed);
        wxImage image = m_Image;
        if (!IsEnabled())
            image = Silhouette(m_Image);
        else if (down && !(m_Checked && inside))
            image = Vivid(m_Image);
        else if (inside && !m_Pressed && !m_Checked)
            image = Lightened(m_Image);

        const double scale = GetContentScaleFactor();
        const int side = std::lround((GetClientSize().x - 2) * scale);
        image.Rescale(side, side, wxIMAGE_QUALITY_HIGH);
        dc.DrawBitmap(wxBitmap(image, wxBITMAP_SCREEN_DEPTH, scale), 1 + down, 1 + down,
                      /*useMask=*/true);
    }

    const wxImage m_Image;
    const bool m_Toggle;
    bool m_Checked = false;
    bool m_Pressed = false;
};

/// The strip at the left of a group. A click folds or unfolds the group, and the options remember it.
class wxPlonixToolbar::GroupHandle : public wxWindow {
public:
    GroupHandle(wxWindow* parent, size_t number)
        : wxWindow(parent, wxID_ANY, wxDefaultPosition, wxSize(5, -1), wxBORDER_NONE),
          m_Key(SFormat("ToolbarGroup-%zu", number)),
          m_Expanded(PlonixApp::GetOptions().GetValue("Window", m_Key, true))
    {
        SetBackgroundStyle(wxBG_STYLE_PAINT);
        Bind(wxEVT_LEFT_UP, &GroupHandle::OnClick, this);
        Bind(wxEVT_PAINT, [this](wxPaintEvent&) {
            wxAutoBufferedPaintDC dc(this);
            FillBackground(dc);
            DrawBevel(dc, GetClientSize(), /*raised=*/m_Expanded);
        });
    }

    bool AcceptsFocus() const override { return false; }

    void SetButtons(wxSizer* group, wxSizer* buttons)
    {
        m_Group = group;
        m_Buttons = buttons;
        m_Group->Show(m_Buttons, m_Expanded, /*recursive=*/true);
    }

private:
    void OnClick(wxMouseEvent& event)
    {
        if (event.ShiftDown())
            return;
        m_Expanded = !m_Expanded;
        m_Group->Show(m_Buttons, m_Expanded, /*recursive=*/true);
        wxGetTopLevelParent(this)->Layout(); // the number of lines can change
        GetParent()->Refresh();
        PlonixApp::GetOptions().SetValue("Window", m_Key, m_Expanded);
    }

    const String m_Key;
    bool m_Expanded;
    wxSizer* m_Group = nullptr;
    wxSizer* m_Buttons = nullptr;
};

wxPlonixToolbar::wxPlonixToolbar(wxWindow* parent) : wxpPanel(parent)
{
    SetSizer(new wxWrapSizer(wxHORIZONTAL, /*flags=*/0));
}

void wxPlonixToolbar::Rebuild(const MenuState& state)
{
    const wxWindowUpdateLocker freeze(this);
    GetSizer()->Clear(/*delete_windows=*/true);

    vector<const ToolButton*> group;
    size_t number = 0;
    const auto endGroup = [&] {
        if (!group.empty())
            AddGroup(group, number++);
        group.clear();
    };
    for (const ToolButton& button : GetToolButtons()) {
        if (button.id == 0)
            endGroup();
        else if (IsOffered(button.id, state) && (state.connected || !button.whileConnected))
            group.push_back(&button);
    }
    endGroup();
    GetParent()->Layout();
}

void wxPlonixToolbar::AddGroup(const vector<const ToolButton*>& buttons, size_t number)
{
    auto* const handle = new GroupHandle(this, number);
    auto* const group = new wxBoxSizer(wxHORIZONTAL);
    auto* const row = new wxBoxSizer(wxHORIZONTAL);
    for (const ToolButton* const button : buttons)
        row->Add(new Button(this, *button));
    group->Add(handle, wxSizerFlags().Expand().Border(wxRIGHT, 2));
    group->Add(row, wxSizerFlags(1).Expand());
    handle->SetButtons(group, row);
    GetSizer()->Add(group, wxSizerFlags().Expand().Border(wxALL, 2));
}

}
