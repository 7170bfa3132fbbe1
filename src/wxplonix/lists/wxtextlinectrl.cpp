#include <wx/wxtextlinectrl.h>

#include <limits>

#include <glib.h>
#include <wx/dcmemory.h>
#include <wx/filedialogs.h>
#include <wx/msgdlg.h>
#include <wx/windowhelpers.h>
#include <wx/wxpdrawing.h>
#include <wx/wxplonixcolors.h>
#include <wx/wxplonixmessagebox.h>
#include <wx/wxpstring.h>

#include <zelk/filestream.h>
#include <zelk/log.h>

#include "lists/textlines.h"
#include "lists/wxtextlinesearchpanel.h"

namespace plonix {
namespace {

enum Command {
    k_SelectAll = 7301,
    k_SelectNone,
    k_Copy,
    k_ScrollToTop,
    k_ScrollToBottom,
    k_SaveAs,
    k_Search
};

struct MenuRow {
    int id; ///< wxID_SEPARATOR for a separator
    const char* label = "";
};

constexpr MenuRow k_Menu[]{
    {k_SaveAs, wxTRANSLATE("Save As...\tCtrl+S")},
    {wxID_SEPARATOR},
    {k_Search, wxTRANSLATE("Search...\tCtrl+F")},
    {wxID_SEPARATOR},
    {k_SelectAll, wxTRANSLATE("Select All\tCtrl+A")},
    {k_SelectNone, wxTRANSLATE("Select None\tEsc")},
    {wxID_SEPARATOR},
    {k_Copy, wxTRANSLATE("Copy\tCtrl+C")},
    {wxID_SEPARATOR},
    {k_ScrollToTop, wxTRANSLATE("Scroll to Top\tCtrl+Home")},
    {k_ScrollToBottom, wxTRANSLATE("Scroll to Bottom\tCtrl+End")},
};

/// True for letters of the viewer's own font, which all have the same width.
bool IsPlain(char c)
{
    return c >= ' ' && c <= '~';
}

}

wxTextLineCtrl::wxTextLineCtrl(wxWindow* parent)
    : wxDoubleBufferedWindow(parent, wxID_ANY, wxBORDER_NONE),
      m_Lines(std::make_unique<TextLines>()),
      m_SearchPanel(new wxTextLineSearchPanel(*this, parent))
{
    constexpr int k_FontSize = 9;
    Manage(this);
    SetBGColor(ColorName::WindowBGLighter);
    // On a Japanese desktop, "monospace" would be another font in lines without letters.
    SetFont(wxFontInfo(k_FontSize).FaceName("DejaVu Sans Mono"));
    int descent = 0;
    GetTextExtent(wxS("M"), &m_CharWidth, &m_LineHeight, &descent);
    m_Baseline = m_LineHeight - descent;
    m_CharWidth = std::max(m_CharWidth, 1);
    m_LineHeight = std::max(m_LineHeight, 1);
    m_FollowEnd = true;

    Bind(wxEVT_KEY_DOWN, &wxTextLineCtrl::OnKey, this);
    Bind(wxEVT_MOTION, &wxTextLineCtrl::OnMouseMove, this);
    Bind(wxEVT_LEAVE_WINDOW, &wxTextLineCtrl::OnMouseLeave, this);
    Bind(wxEVT_LEFT_DOWN, &wxTextLineCtrl::OnLeftClick, this);
    Bind(wxEVT_LEFT_UP, &wxTextLineCtrl::OnLeftUp, this);
    Bind(wxEVT_MOUSE_CAPTURE_LOST, [this](wxMouseCaptureLostEvent&) { m_Selecting = false; });
    Bind(wxEVT_RIGHT_DOWN, &wxTextLineCtrl::OnRightClick, this);
    Bind(wxEVT_MENU, &wxTextLineCtrl::OnMenu, this);
}

wxTextLineCtrl::~wxTextLineCtrl()
{
    StopSelecting();
}

// Lines

int wxTextLineCtrl::Append(String line, bool sorted)
{
    const int index = m_Lines->Insert(std::move(line), sorted);
    WidenTo(GetLine(index));
    LinesChanged();
    return index;
}

void wxTextLineCtrl::SetLine(int index, String line)
{
    m_Lines->Set(index, std::move(line));
    WidenTo(GetLine(index));
    LinesChanged();
}

void wxTextLineCtrl::Erase(int index)
{
    m_Lines->Erase(index);
    LinesChanged();
}

void wxTextLineCtrl::Clear()
{
    StopSelecting();
    m_Lines->Clear();
    LinesChanged();
}

const String& wxTextLineCtrl::GetLine(int index) const
{
    return std::as_const(*m_Lines)[index];
}

/// The width never shrinks, so that no other line has to be measured when one is erased.
void wxTextLineCtrl::WidenTo(const String& line)
{
    std::string_view text = line;
    m_VirtualWidth =
        std::max(m_VirtualWidth, TakeWidth(text, std::numeric_limits<int>::max()) + m_CharWidth);
}

/// Removes the characters from the beginning that fit into the width, and returns their width. Other
/// scripts come from other fonts. Their letters are measured once, because lines can be very long.
int wxTextLineCtrl::TakeWidth(std::string_view& text, int width)
{
    int taken = 0;
    while (!text.empty()) {
        const auto fitting = text.substr(0, std::max(width - taken, 0) / m_CharWidth);
        const auto plain = std::ranges::find_if_not(fitting, IsPlain) - fitting.begin();
        taken += static_cast<int>(plain) * m_CharWidth;
        text.remove_prefix(plain);

        const std::string letter(Characters(text, 0, 1));
        const auto [known, isNew] = m_LetterWidths.try_emplace(letter);
        if (isNew && !g_unichar_iszerowidth(g_utf8_get_char(letter.c_str())))
            known->second = GetTextExtent(ToWx(letter)).x;
        if (known->second > width - taken)
            break;
        taken += known->second;
        text.remove_prefix(letter.size());
    }
    return taken;
}

void wxTextLineCtrl::LinesChanged()
{
    m_LineCount = m_Lines->Count();
    AdjustScrollbars();
    Redraw();
}

// Selection

int wxTextLineCtrl::GetSelectedLine() const
{
    const auto selection = m_Lines->Selection();
    return selection ? selection->first : -1;
}

void wxTextLineCtrl::SelectLine(int index)
{
    if (index < 0)
        m_Lines->SelectNone();
    else
        m_Lines->Select(index, index);
    RedrawNow();
}

void wxTextLineCtrl::SelectAll()
{
    m_Lines->Select(0, m_LineCount - 1);
    RedrawNow();
}

void wxTextLineCtrl::SelectNone()
{
    StopSelecting();
    SelectLine(-1);
}

void wxTextLineCtrl::StopSelecting()
{
    if (std::exchange(m_Selecting, false) && HasCapture())
        ReleaseMouse();
}

/// Returns -1 below the last line.
int wxTextLineCtrl::LineAt(int y) const
{
    const int line = MouseToLine(y);
    return line < m_LineCount ? line : -1;
}

void wxTextLineCtrl::OnLeftClick(wxMouseEvent& event)
{
    SetFocus();
    SelectLine(LineAt(event.GetY()));
    m_Selecting = true;
    if (!HasCapture())
        CaptureMouse();
}

void wxTextLineCtrl::OnLeftUp(wxMouseEvent&)
{
    StopSelecting();
}

void wxTextLineCtrl::OnMouseMove(wxMouseEvent& event)
{
    const int y = event.GetY();
    SetHighlightLine(LineAt(y));
    if (!m_Selecting)
        return;
    if (m_Lines->Selection() || m_HighlightLine >= 0)
        m_Lines->ExtendSelection(MouseToLine(y));
    RedrawNow();
    if (y < 0)
        ScrollStep(wxVERTICAL, wxEVT_SCROLLWIN_LINEUP);
    else if (y > GetClientSize().y)
        ScrollStep(wxVERTICAL, wxEVT_SCROLLWIN_LINEDOWN);
}

void wxTextLineCtrl::OnMouseLeave(wxMouseEvent&)
{
    SetHighlightLine(-1);
}

void wxTextLineCtrl::SetHighlightLine(int line)
{
    if (std::exchange(m_HighlightLine, line) != line)
        Redraw();
}

// Commands

void wxTextLineCtrl::CopySelectionToClipboard()
{
    if (!wxCopyTextToClipboard(m_Lines->SelectedText()))
        LogWarning("Failed to copy to clipboard!");
}

void wxTextLineCtrl::SaveAs()
{
    const Path file = AskForFile(this, FilePurpose::Save);
    if (file.Empty())
        return;
    try {
        ReplaceFile(file, [this](OutFile& out) {
            for (const String& line : m_Lines->All())
                out.PutLine(line);
        });
    } catch (const Exception& e) {
        wxPlonixMessageBox(_("The file could not be written:") + "\n" + ToWx(file) + "\n\n"
                               + ToWx(ReasonOf(e)),
                           /*key=*/String(), this);
    }
}

void wxTextLineCtrl::Search(const String& text, bool down, bool caseSensitive)
{
    const bool found = m_Lines->Find(text, down, caseSensitive, GetViewStart(wxVERTICAL));
    if (found)
        ShowMatch(down);
    RedrawNow();
    if (found)
        return;
    wxBell();
    wxPlonixMessageBox(wxString::Format(_("'%s' not found in that direction"), ToWx(text)),
                       "TextLineSearchNotFound", GetParent());
}

/// Keeps some distance from the edge that the search approaches.
void wxTextLineCtrl::ShowMatch(bool down)
{
    constexpr int k_Above = 5;
    constexpr int k_Below = 3;
    const int line = m_Lines->LastMatch()->line;
    const int first = GetViewStart(wxVERTICAL);
    const int visible = GetClientSize().y / m_LineHeight;
    if (down && line > first + visible - k_Below)
        ScrollTo(wxVERTICAL, (line - visible + k_Below) * m_LineHeight);
    else if (!down && line < first + k_Above)
        ScrollTo(wxVERTICAL, (line - k_Above) * m_LineHeight);
    ScrollToLine(line); // the user may have scrolled away from the last match
}

void wxTextLineCtrl::ToggleSearch()
{
    m_SearchPanel->Toggle();
}

wxWindow* wxTextLineCtrl::GetSearchPanel() const
{
    return m_SearchPanel;
}

void wxTextLineCtrl::HandleContextMenu(wxMenu& menu, bool append)
{
    if (append)
        for (const MenuRow& row : k_Menu)
            menu.Append(row.id, wxGetTranslation(row.label));
    PopupMenu(&menu);
}

void wxTextLineCtrl::OnRightClick(wxMouseEvent&)
{
    wxMenu menu;
    HandleContextMenu(menu, /*append=*/true);
}

void wxTextLineCtrl::OnMenu(wxCommandEvent& event)
{
    switch (event.GetId()) {
    case k_SaveAs: SaveAs(); break;
    case k_Search: ToggleSearch(); break;
    case k_SelectAll: SelectAll(); break;
    case k_SelectNone: SelectNone(); break;
    case k_Copy: CopySelectionToClipboard(); break;
    case k_ScrollToTop: ScrollStep(wxVERTICAL, wxEVT_SCROLLWIN_TOP); break;
    case k_ScrollToBottom: ScrollStep(wxVERTICAL, wxEVT_SCROLLWIN_BOTTOM); break;
    }
}

// Keys that the viewer uses must not reach GTK, which would scroll again or move the focus.
void wxTextLineCtrl::OnKey(wxKeyEvent& event)
{
    const bool control = event.ControlDown();
    switch (event.GetKeyCode()) {
    case WXK_ESCAPE: SelectNone(); return;
    case WXK_HOME: ScrollStep(control ? wxVERTICAL : wxHORIZONTAL, wxEVT_SCROLLWIN_TOP); return;
    case WXK_END: ScrollStep(control ? wxVERTICAL : wxHORIZONTAL, wxEVT_SCROLLWIN_BOTTOM); return;
    case WXK_LEFT: ScrollStep(wxHORIZONTAL, wxEVT_SCROLLWIN_LINEUP); return;
    case WXK_RIGHT: ScrollStep(wxHORIZONTAL, wxEVT_SCROLLWIN_LINEDOWN); return;
    case WXK_UP: ScrollStep(wxVERTICAL, wxEVT_SCROLLWIN_LINEUP); return;
    case WXK_DOWN: ScrollStep(wxVERTICAL, wxEVT_SCROLLWIN_LINEDOWN); return;
    case WXK_PAGEUP:
        ScrollStep(wxVERTICAL, control ? wxEVT_SCROLLWIN_TOP : wxEVT_SCROLLWIN_PAGEUP);
        return;
    case WXK_PAGEDOWN:
        ScrollStep(wxVERTICAL, control ? wxEVT_SCROLLWIN_BOTTOM : wxEVT_SCROLLWIN_PAGEDOWN);
        return;
    }
    switch (control ? event.GetKeyCode() : 0) {
    case 'A': SelectAll(); return;
    case 'C': CopySelectionToClipboard(); return;
    case 'F': ToggleSearch(); return;
    case 'S': SaveAs(); return;
    }
    event.Skip();
}

// Drawing

struct wxTextLineCtrl::Colors {
    wxColour back;
    wxColour text;
    wxColour selected = wxpGetColor(ColorName::Selected);
    wxColour selectedText = Brighten(wxpGetColor(ColorName::Dark3D), -20);
    wxColour match = wxpGetColor(ColorName::TextBlue);
};

void wxTextLineCtrl::DrawBitmap()
{
    const wxSize size = GetClientSize();
    wxMemoryDC dc(m_Bitmap);
    dc.SetFont(GetFont());
    dc.SetPen(*wxTRANSPARENT_PEN);
    dc.SetBrush(GetBackgroundColour());
    dc.DrawRectangle(size);

    const Colors colors{.back = GetBackgroundColour(), .text = GetForegroundColour()};
    const int end = std::min(MouseToLine(size.y) + 1, m_LineCount);
    for (int line = GetViewStart(wxVERTICAL); line < end; ++line)
        DrawLine(dc, line, colors);
}

void wxTextLineCtrl::DrawLine(wxDC& dc, int line, const Colors& colors)
{
    const auto& match = m_Lines->LastMatch();
    const bool selected = m_Lines->IsSelected(line);
    const bool found = match && match->line == line;
    wxColour back = selected ? colors.selected : colors.back;
    if (found)
        back = Blend(back, colors.match, 0.25);
    if (line == m_HighlightLine)
        back = Brighten(back, 10);

    const int y = LineToMouse(line);
    const int width = GetClientSize().x;
    dc.SetBrush(back);
    dc.DrawRectangle(0, y, width, m_LineHeight);

    // Only the visible part: a line can be a megabyte long.
    std::string_view text = GetLine(line);
    int x = m_CharWidth / 2 - GetScrollPos(wxHORIZONTAL);
    x += TakeWidth(text, -x);
    std::string_view hidden = text;
    TakeWidth(hidden, width - x + 3 * m_CharWidth);
    text.remove_suffix(hidden.size());

    dc.SetTextForeground(selected ? colors.selectedText : colors.text);
    DrawOnBaseline(dc, text, x, y);
    if (found)
        MarkMatch(dc, text, x, y);
}

/// Other scripts come from fonts that can be taller, which must not move the line.
void wxTextLineCtrl::DrawOnBaseline(wxDC& dc, std::string_view text, int x, int y)
{
    const wxString shown = ToWx(text);
    if (!std::ranges::all_of(text, IsPlain)) {
        int width = 0;
        int height = 0;
        int descent = 0;
        dc.GetTextExtent(shown, &width, &height, &descent);
        y += m_Baseline - (height - descent);
    }
    dc.DrawText(shown, x, y);
}

/// `text` is the visible part of the line, which begins at `x`.
void wxTextLineCtrl::MarkMatch(wxDC& dc, std::string_view text, int x, int y)
{
    const TextLines::Match& match = *m_Lines->LastMatch();
    const std::string_view line = GetLine(match.line);
    const auto positionOf = [&](int column) {
        const char* const end = line.data() + Characters(line, 0, column).size();
        const auto before = text.substr(0, std::max<ptrdiff_t>(end - text.data(), 0));
        return x + dc.GetTextExtent(ToWx(before)).x;
    };
    const int begin = positionOf(match.column);
    const int end = positionOf(match.column + match.length);
    dc.SetLogicalFunction(wxINVERT);
    dc.SetBrush(*wxWHITE_BRUSH); // the toolkit inverts by the difference to this color
    dc.DrawRectangle(begin, y, end - begin, m_LineHeight);
    dc.SetLogicalFunction(wxCOPY);
}

}
