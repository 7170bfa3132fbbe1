#include <wx/wxbarhistoryctrl.h>

#include <algorithm>

#include <wx/dcclient.h>
#include <wx/dcmemory.h>
#include <wx/numformatter.h>

#include <wx/wxpdrawing.h>
#include <wx/wxplonixcolors.h>
#include <wx/wxpstring.h>

namespace plonix {
namespace {

const wxColour k_Curve(0, 0, 255);
const wxColour k_CurveArea(0, 0, 127);

/// The colors of the meter: its segments and its tip.
struct MeterColors {
    wxColour segment;
    wxColour tip;
};

const MeterColors k_Normal{wxColour(0, 160, 0), wxColour(0, 255, 0)};
const MeterColors k_High{wxColour(160, 160, 0), wxColour(255, 255, 0)};

wxString Number(uint64 value)
{
    return wxNumberFormatter::ToString(static_cast<wxLongLong_t>(value),
                                       wxNumberFormatter::Style_WithThousandsSep);
}

}

wxBarHistoryCtrl::wxBarHistoryCtrl()
{
    SetMinSize(wxSize(50, 10));
}

wxBarHistoryCtrl::wxBarHistoryCtrl(wxWindow* parent, int id, const wxPoint& position,
                                   const wxSize& size, long style)
{
    Create(parent, id, position, size, style);
}

bool wxBarHistoryCtrl::Create(wxWindow* parent, int id, const wxPoint& position, const wxSize& size,
                              long style)
{
    SetBackgroundStyle(wxBG_STYLE_PAINT);
    if (!wxControl::Create(parent, id, position, size, style | wxBORDER_NONE))
        return false;
    SetMinSize(wxSize(50, 10));
    Bind(wxEVT_PAINT, &wxBarHistoryCtrl::OnPaint, this);
    Bind(wxEVT_SIZE, &wxBarHistoryCtrl::OnSize, this);
    // A change of a tooltip restarts the delay after which GTK shows any, so new values make none.
    Bind(wxEVT_ENTER_WINDOW, [this](wxMouseEvent& event) {
        event.Skip();
        UpdateTooltip();
    });
    Bind(wxEVT_SYS_COLOUR_CHANGED, [this](wxSysColourChangedEvent& event) {
        event.Skip();
        Changed(/*refresh=*/true);
    });
    return true;
}

void wxBarHistoryCtrl::SetBounds(unsigned int lower, unsigned int upper, bool refresh)
{
    m_Lower = lower;
    m_Upper = upper;
    Changed(refresh);
}

void wxBarHistoryCtrl::SetMidBound(unsigned int middle, bool refresh)
{
    m_Middle = middle;
    Changed(refresh);
}

void wxBarHistoryCtrl::LimitHistory(unsigned int limit, bool refresh)
{
    m_Limit = limit;
    DropOldValues();
    Changed(refresh);
}

void wxBarHistoryCtrl::SetTooltipText(const String& header, const String& footer)
{
    m_TooltipHeader = header;
    m_TooltipFooter = footer;
    UpdateTooltip();
}

void wxBarHistoryCtrl::PushValue(unsigned int value)
{
    m_History.push_front(value);
    m_Total += value;
    DropOldValues();

    // A plateau keeps the time at which it began.
    if (value > m_Peak || (value == m_Peak && m_Last != m_Peak)) {
        m_Peak = value;
        m_PeakTime = Time::CurrentTime();
    }
    m_Last = value;
    m_NoData = false;
    Changed(/*refresh=*/true);
}

void wxBarHistoryCtrl::Clear(bool refresh)
{
    m_History.clear();
    m_Total = 0;
    m_NoData = true;
    Changed(refresh);
}

void wxBarHistoryCtrl::DropOldValues()
{
    while (m_History.size() > m_Limit) {
        m_Total -= m_History.back();
        m_History.pop_back();
    }
}

void wxBarHistoryCtrl::Changed(bool refresh)
{
    m_Dirty = true;
    if (refresh)
        Refresh(/*eraseBackground=*/false);
}

void wxBarHistoryCtrl::OnSize(wxSizeEvent& event)
{
    event.Skip();
    m_Limit = std::max<unsigned int>(m_Limit, event.GetSize().x);
    Changed(/*refresh=*/true);
}

void wxBarHistoryCtrl::OnPaint(wxPaintEvent&)
{
    wxPaintDC dc(this);
    if (m_Dirty)
        Render();
    if (m_Bitmap.IsOk())
        dc.DrawBitmap(m_Bitmap, 0, 0);
}

unsigned int wxBarHistoryCtrl::Scale(unsigned int value, int extent) const
{
    const double range = static_cast<double>(m_Upper) - m_Lower;
    const double above = static_cast<double>(value) - m_Lower;
    const double ratio = range == 0 ? (above > 0 ? 1 : 0) : std::clamp(above / range, 0.0, 1.0);
    return static_cast<unsigned int>(std::max(extent, 0) * ratio);
}

void wxBarHistoryCtrl::Render()
{
    const wxSize size = GetClientSize();
    if (size.x <= 0 || size.y <= 0)
        return;
    m_Dirty = false;
    m_Bitmap.CreateScaled(size.x, size.y, wxBITMAP_SCREEN_DEPTH, GetContentScaleFactor());
    wxMemoryDC dc(m_Bitmap);

    dc.SetPen(*wxTRANSPARENT_PEN);
    dc.SetBrush(m_NoData ? wxpGetColor(ColorName::WindowBGLighter)
                         : Brighten(wxpGetColor(ColorName::WindowBGDarker), -32));
    dc.DrawRectangle(size);
    if (m_NoData) {
        dc.SetBrush(wxBrush(wxpGetColor(ColorName::WindowBG), wxBRUSHSTYLE_CROSSDIAG_HATCH));
        dc.DrawRectangle(size);
    } else if (!m_History.empty()) {
        DrawCurve(dc, size);
        DrawMeter(dc, size);
    }

    dc.SetPen(ThinPen(wxpGetColor(ColorName::Dark3D)));
    dc.DrawLine(0, size.y, 0, 0);
    dc.DrawLine(0, 0, size.x, 0);
    dc.SetPen(ThinPen(wxpGetColor(ColorName::Light3D)));
    dc.DrawLine(size.x - 1, 0, size.x - 1, size.y);
    dc.DrawLine(size.x, size.y - 1, 0, size.y - 1);
}

/// The newest value is at the right edge.
void wxBarHistoryCtrl::DrawCurve(wxDC& dc, const wxSize& size) const
{
    int before = 0;
    int x = size.x - 1;
    for (const unsigned int value : m_History) {
        const int y = size.y - static_cast<int>(Scale(value, size.y));
        if (x < size.x - 1) {
            dc.SetPen(ThinPen(k_CurveArea));
            dc.DrawLine(x, y + 1, x, size.y);
            dc.SetPen(ThinPen(k_Curve));
            dc.DrawLine(x, y, x + 1, before);
        }
        before = y;
        if (--x < 0)
            break;
    }
}

/// The curve stays visible below the segments.
void wxBarHistoryCtrl::DrawMeter(wxDC& dc, const wxSize& size) const
{
    const MeterColors& colors = m_Last < m_Middle ? k_Normal : k_High;
    const int length = static_cast<int>(Scale(m_Last, size.x - 2));
    dc.SetPen(*wxTRANSPARENT_PEN);
    dc.SetBrush(colors.segment);
    dc.SetLogicalFunction(
        wxINVERT); // the difference to the brush: the toolkit cannot draw with XOR
    int x = 1;
    for (; x <= length; x += 3)
        dc.DrawRectangle(x, 1, 2, size.y - 2);
    dc.SetLogicalFunction(wxCOPY);
    dc.SetBrush(colors.tip);
    dc.DrawRectangle(x - 3, 1, 3, size.y - 2);
}

void wxBarHistoryCtrl::UpdateTooltip()
{
    const String age = (Time::CurrentTime() - m_PeakTime)
                           .FormatDuration(Time::Minutes, Time::Days, Time::Minutes, /*space=*/true,
                                           /*width=*/0, /*fill=*/'0', std::chrono::days(1000));
    wxString text;
    if (!m_TooltipHeader.Empty())
        text << ToWx(m_TooltipHeader) << "\n";
    text << "Current:\t" << Number(m_History.empty() ? 0 : m_History.front()) << "\nRange:\t"
         << Number(m_Lower) << " / " << Number(m_Middle) << " / " << Number(m_Upper) << "\nPeak:\t"
         << Number(m_Peak) << ", " << ToWx(age) << " ago";
    if (!m_History.empty())
        text << "\nAverage:\t" << Number(m_Total / m_History.size());
    if (!m_TooltipFooter.Empty())
        text << "\n" << ToWx(m_TooltipFooter);
    SetToolTip(text);
}

}
