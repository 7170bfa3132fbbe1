#include "controls/wxptabart.h"

#include <wx/renderer.h>

#include <wx/wxpdrawing.h>
#include <wx/wxplonixcolors.h>

namespace plonix {

wxpTabArt::wxpTabArt()
{
    wxFont font = *wxSMALL_FONT;
    font.SetPointSize(font.GetPointSize() + 1);
    SetNormalFont(font);
    SetSelectedFont(font);
    font.SetPointSize(font.GetPointSize() + 2);
    SetMeasuringFont(font);
    wxpTabArt::UpdateColoursFromSystem();
}

wxAuiTabArt* wxpTabArt::Clone()
{
    return new wxpTabArt(*this);
}

void wxpTabArt::UpdateColoursFromSystem()
{
    SetActiveColour(wxpGetColor(ColorName::Selected));
    SetColour(wxpGetColor(ColorName::WindowBG));
}

void wxpTabArt::DrawBackground(wxDC& dc, wxWindow*, const wxRect& rectangle)
{
    const wxColour base = wxpGetColor(ColorName::WindowBG);
    DrawGradedRectangle(dc, rectangle, base, wxpGetColor(ColorName::WindowBGLighter), 1.4f,
                        GradedEdges::Top);

    constexpr int k_StripHeight = 4;
    const int y = HasTabsAtBottom() ? 0 : rectangle.height - k_StripHeight;
    DrawGradedRectangle(dc, wxRect(-1, y, rectangle.width + 2, k_StripHeight), base,
                        wxpGetColor(ColorName::WindowBGDarker), 2.0f, GradedEdges::Top);
}

void wxpTabArt::DrawTab(wxDC& dc, wxWindow* window, const wxAuiNotebookPage& page,
                        const wxRect& inRectangle, int closeButtonState, wxRect* outTab,
                        wxRect* outButton, int* xExtent)
{
    const wxSize size =
        GetTabSize(dc, window, page.caption, page.bitmap, page.active, closeButtonState, xExtent);
    const int height = m_tabCtrlHeight - 3;
    const wxRect tab(inRectangle.x, inRectangle.GetBottom() + 1 - height, size.x, height);
    *outTab = tab;

    const int visibleWidth = std::min(tab.width, inRectangle.width);
    const wxDCClipper clip(dc, tab.x, tab.y, visibleWidth + 1, tab.height - 3);
    DrawFace(dc, tab, page.active);

    const int middle = tab.y + (HasTabsAtBottom() ? tab.height - 6 : tab.height - 2) / 2;
    const wxRect label = DrawLabel(dc, window, page, tab.x + 8, middle);
    if (page.active && window->HasFocus()) {
        const wxDCPenChanger pen(dc, wxPen(*wxBLACK, 1, wxPENSTYLE_DOT)); // like the label
        const wxDCBrushChanger noBrush(dc, *wxTRANSPARENT_BRUSH);
        dc.DrawRectangle(wxRect(label).Inflate(2));
    }
    if (closeButtonState != wxAUI_BUTTON_STATE_HIDDEN)
        *outButton = DrawCloseButton(dc, window, tab, closeButtonState);
}

/// The toolkit's own arrows keep the colors of the scheme in which the program has started.
void wxpTabArt::DrawButton(wxDC& dc, wxWindow* window, const wxRect& inRectangle, int id, int state,
                           int orientation, wxRect* outButton)
{
    if (id != wxAUI_BUTTON_LEFT && id != wxAUI_BUTTON_RIGHT)
        return wxAuiGenericTabArt::DrawButton(dc, window, inRectangle, id, state, orientation,
                                              outButton);

    constexpr int k_Size = 16;
    const int x = orientation == wxLEFT ? inRectangle.x : inRectangle.GetRight() + 1 - k_Size;
    const int middle = (inRectangle.y + inRectangle.height) / 2;
    *outButton = wxRect(x, middle - k_Size / 2, k_Size, k_Size);

    const bool enabled = !(state & wxAUI_BUTTON_STATE_DISABLED);
    const wxColour color = wxpGetColor(enabled ? ColorName::Text : ColorName::TextGrey);
    const wxDCPenChanger pen(dc, ThinPen(color));
    const wxDCBrushChanger brush(dc, color);
    const int tip = id == wxAUI_BUTTON_LEFT ? x + 5 : x + 10;
    const int base = id == wxAUI_BUTTON_LEFT ? x + 9 : x + 6;
    const wxPoint arrow[] = {{tip, middle}, {base, middle - 4}, {base, middle + 4}};
    dc.DrawPolygon(std::size(arrow), arrow);
}

void wxpTabArt::DrawFace(wxDC& dc, const wxRect& tab, bool active) const
{
    if (active) {
        const wxColour color = wxpGetColor(ColorName::Selected);
        const wxRect face(tab.x + 1, tab.y + 1, tab.width - 1, tab.height - 1);
        DrawGradedRectangle(dc, face, color, color.ChangeLightness(60), 2.75f, GradedEdges::Bottom);
    } else {
        const wxRect face(tab.x, tab.y + 1, tab.width, tab.height - 3);
        DrawGradedRectangle(dc, face, wxpGetColor(ColorName::WindowBGLighter),
                            wxpGetColor(ColorName::WindowBG), 2.75f, GradedEdges::Bottom);
    }

    // The corners away from the page are cut off.
    const int right = tab.x + tab.width;
    const int page = HasTabsAtBottom() ? tab.y : tab.y + tab.height - 4;
    const int far = HasTabsAtBottom() ? tab.y + tab.height - 4 : tab.y;
    const int corner = HasTabsAtBottom() ? far - 2 : far + 2;
    const wxPoint outline[] = {{tab.x, page},    {tab.x, corner}, {tab.x + 2, far},
                               {right - 2, far}, {right, corner}, {right, page}};
    {
        const wxDCPenChanger pen(dc,
                                 ThinPen(Brighten(wxpGetColor(ColorName::WindowBGDarker), -20)));
        const wxDCBrushChanger noBrush(dc, *wxTRANSPARENT_BRUSH);
        dc.DrawPolygon(std::size(outline), outline);
    }
    if (active) { // joins the tab to its page
        const wxDCPenChanger pen(dc, ThinPen(wxpGetColor(ColorName::WindowBGLighter)));
        dc.DrawLine(tab.x + 1, page, right, page);
    }
}

wxRect wxpTabArt::DrawLabel(wxDC& dc, wxWindow* window, const wxAuiNotebookPage& page, int left,
                            int middle) const
{
    wxRect label;
    if (page.bitmap.IsOk()) {
        const wxBitmap bitmap = page.bitmap.GetBitmapFor(window);
        const wxSize size = bitmap.GetLogicalSize();
        label = wxRect(wxPoint(left, middle - size.y / 2), size);
        dc.DrawBitmap(bitmap, label.GetPosition(), /*useMask=*/true);
        left += size.x + 3;
    }
    if (!page.caption.empty()) {
        dc.SetFont(m_normalFont);
        dc.SetTextForeground(page.active ? *wxBLACK
                                         : wxpGetColor(ColorName::Text).ChangeLightness(80));
        const wxSize size = dc.GetTextExtent(page.caption);
        const wxPoint position(left, middle - size.y / 2 - 1);
        dc.DrawText(page.caption, position);
        label.Union(wxRect(position, size));
    }
    return label;
}

wxRect wxpTabArt::DrawCloseButton(wxDC& dc, wxWindow* window, const wxRect& tab, int state) const
{
    const bool active = state == wxAUI_BUTTON_STATE_HOVER || state == wxAUI_BUTTON_STATE_PRESSED;
    const wxBitmap bitmap = (active ? m_activeCloseBmp : m_disabledCloseBmp).GetBitmapFor(window);
    const wxSize size = bitmap.GetLogicalSize();
    const int top = HasTabsAtBottom() ? 1 : tab.y - 1;
    const wxRect button(tab.x + tab.width - size.x - 1, top + (tab.height - size.y) / 2, size.x,
                        tab.height);
    dc.DrawBitmap(bitmap, button.GetPosition(), /*useMask=*/true);
    return button;
}

}
