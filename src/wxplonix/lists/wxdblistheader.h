#pragma once

#include <wx/cursor.h>

#include <wx/wxdoublebufferedwindow.h>

namespace plonix {

class wxDBListBody;
class wxDBListCtrl;

/// The column heads of a list. The user resizes a column at its right edge and clicks its head.
class wxDBListHeader : public wxDoubleBufferedWindow {
public:
    wxDBListHeader(wxDBListCtrl& list, int height);
    ~wxDBListHeader() override;

    bool AcceptsFocus() const override { return false; }

protected:
    void DrawBitmap() override;

private:
    void OnMotion(wxMouseEvent& event);
    void OnLeftDown(wxMouseEvent& event);
    void OnLeftUp(wxMouseEvent& event);
    void OnRightDown(wxMouseEvent& event);
    void OnLeave(wxMouseEvent& event);

    void Resize(int x);
    void Hover(int x);
    void DrawColumn(wxDC& dc, int column, const wxRect& rect, bool hot);
    void DrawLabel(wxDC& dc, int column, const wxRect& rect);
    void Send(wxEventType type, const wxMouseEvent& event, int column);

    wxDBListCtrl& m_List;
    const wxCursor m_SizeCursor{wxCURSOR_SIZEWE};
    int m_EdgeColumn = -1; ///< whose right edge is under the mouse
    int m_PressedColumn = -1; ///< whose head was pressed
    int m_ResizedColumn = -1;
    int m_ResizeStart = 0; ///< the mouse position when resizing began
};

}
