#pragma once

#include <memory>
#include <unordered_map>

#include <wx/menu.h>

#include <wx/wxdoublebufferedwindow.h>
#include <wx/wxpcolormanaged.h>
#include <zelk/string.h>

namespace plonix {
using namespace zelk;

class TextLines;
class wxTextLineSearchPanel;

/// Shows lines of text that may still grow, such as the output of a process. The view follows the
/// end while it is there. The user can select, copy, search and save lines.
class wxTextLineCtrl : public wxDoubleBufferedWindow, public wxpColorManaged {
public:
    explicit wxTextLineCtrl(wxWindow* parent);
    ~wxTextLineCtrl() override;

    /// Appends a line, or inserts it before the first one that is not less than it. Tabs become
    /// four spaces. Returns the index of the line.
    int Append(String line, bool sorted = false);
    void Erase(int index);
    void Clear();

    int GetLineCount() const { return m_LineCount; }
    const String& GetLine(int index) const;
    void SetLine(int index, String line);
    /// Returns the width in pixels that the longest line has had.
    int GetTextWidth() const { return m_VirtualWidth; }

    /// Returns the first selected line, or -1.
    int GetSelectedLine() const;
    /// Selects one line, or none with -1.
    void SelectLine(int index);
    void SelectAll();
    void SelectNone();

    void CopySelectionToClipboard();
    /// Asks for a file and writes all lines to it.
    void SaveAs();
    /// Goes to the next line with the text, seen from the last match, and tells the user if there
    /// is none.
    void Search(const String& text, bool down, bool caseSensitive);
    void ToggleSearch();
    /// Returns the search panel. It is hidden, a sibling of this window, and the caller adds it to
    /// the sizer of their parent.
    wxWindow* GetSearchPanel() const;

    // The viewer's own handling, for windows that add something to it

    void OnKey(wxKeyEvent& event);
    void OnLeftClick(wxMouseEvent& event);
    void OnLeftUp(wxMouseEvent& event);

protected:
    void DrawBitmap() override;

    /// Shows a context menu at the mouse. With `append`, adds the viewer's own items first.
    void HandleContextMenu(wxMenu& menu, bool append);

private:
    void OnMouseMove(wxMouseEvent& event);
    void OnMouseLeave(wxMouseEvent& event);
    void OnRightClick(wxMouseEvent& event);
    void OnMenu(wxCommandEvent& event);

    int LineAt(int y) const;
    void LinesChanged();
    void WidenTo(const String& line);
    int TakeWidth(std::string_view& text, int width);
    void SetHighlightLine(int line);
    void StopSelecting();
    void ShowMatch(bool down);

    struct Colors;
    void DrawLine(wxDC& dc, int line, const Colors& colors);
    void DrawOnBaseline(wxDC& dc, std::string_view text, int x, int y);
    void MarkMatch(wxDC& dc, std::string_view text, int x, int y);

    std::unique_ptr<TextLines> m_Lines;
    wxTextLineSearchPanel* m_SearchPanel;
    bool m_Selecting = false; ///< with the mouse, which is captured
    int m_HighlightLine = -1; ///< under the mouse
    int m_Baseline = 0; ///< below the top of a line
    std::unordered_map<std::string, int> m_LetterWidths;
};

}
