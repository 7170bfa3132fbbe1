#pragma once

#include <zelk/string.h>
#include <zelk/time.h>

#include <wx/bitmap.h>
#include <wx/control.h>

#include <deque>

namespace plonix {
using namespace zelk;

/// Shows the latest values of a quantity as a curve, and the newest one as a meter.
class wxBarHistoryCtrl : public wxControl {
public:
    /// For creation in two steps: call Create later.
    wxBarHistoryCtrl();
    wxBarHistoryCtrl(wxWindow* parent, int id, const wxPoint& position = wxDefaultPosition,
                     const wxSize& size = wxDefaultSize, long style = 0);
    bool Create(wxWindow* parent, int id, const wxPoint& position = wxDefaultPosition,
                const wxSize& size = wxDefaultSize, long style = 0);

    void SetBounds(unsigned int lower, unsigned int upper, bool refresh);
    /// The meter changes its color at this value.
    void SetMidBound(unsigned int middle, bool refresh);
    /// The control keeps at least as many values as it has columns.
    void LimitHistory(unsigned int limit, bool refresh);
    void SetTooltipText(const String& header, const String& footer);

    void PushValue(unsigned int value);
    void Clear(bool refresh);

    bool AcceptsFocus() const override { return false; }

protected:
    unsigned int Scale(unsigned int value, int extent) const;

private:
    void OnPaint(wxPaintEvent& event);
    void OnSize(wxSizeEvent& event);
    void Render();
    void DrawCurve(wxDC& dc, const wxSize& size) const;
    void DrawMeter(wxDC& dc, const wxSize& size) const;
    void DropOldValues();
    void Changed(bool refresh);
    void UpdateTooltip();

    /// The newest one comes first.
    std::deque<unsigned int> m_History;
    uint64 m_Total = 0;
    unsigned int m_Limit = 0;
    unsigned int m_Lower = 0;
    unsigned int m_Middle = 0;
    unsigned int m_Upper = 0;
    unsigned int m_Last = 0;
    unsigned int m_Peak = 0;
    Time m_PeakTime;
    bool m_NoData = true;
    bool m_Dirty = true;
    wxBitmap m_Bitmap;
    String m_TooltipHeader;
    String m_TooltipFooter;
};

} // namespace plonix
