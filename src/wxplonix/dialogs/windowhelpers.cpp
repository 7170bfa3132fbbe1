#include <wx/windowhelpers.h>

#include <algorithm>
#include <map>
#include <memory>
#include <set>

#include <glib.h>
#include <wx/clipbrd.h>
#include <wx/toplevel.h>

#include <plonix/plonixapp.h>
#include <wx/wxpstring.h>
#include <zelk/format.h>
#include <zelk/tokenizer.h>

#include "dialogs/windowplace.h"

namespace plonix {
namespace {

constexpr const char* k_PlaceKey = "Window";

std::set<int>& UsedIndexes(const String& section)
{
    static auto& used = *new std::map<String, std::set<int>>;
    return used[section];
}

/// Returns an empty rectangle for text that is not a usable place.
wxRect ParsePlace(const String& text)
{
    constexpr int k_Numbers = 4;
    const StringTokenizer parts(text, ',', '"', '\\');
    if (parts.Count() < k_Numbers)
        return {};
    return {parts.GetChunk(0).Int(), parts.GetChunk(1).Int(), parts.GetChunk(2).Int(),
            parts.GetChunk(3).Int()};
}

/// Text for the clipboard. The toolkit's own class converts it several times for each program that
/// asks for it, which takes many seconds for a large log.
class EncodedText : public wxDataObject {
public:
    explicit EncodedText(const String& text) : m_Text(text) {}

    wxDataFormat GetPreferredFormat(Direction) const override { return wxDF_UNICODETEXT; }
    size_t GetFormatCount(Direction) const override { return 2; }
    void GetAllFormats(wxDataFormat* formats, Direction) const override
    {
        formats[0] = wxDF_UNICODETEXT;
        formats[1] = wxDF_TEXT;
    }
    size_t GetDataSize(const wxDataFormat&) const override { return m_Text.Length(); }
    bool GetDataHere(const wxDataFormat&, void* buffer) const override
    {
        std::ranges::copy(m_Text, static_cast<char*>(buffer));
        return true;
    }

private:
    const String m_Text;
};

}

void wxSetWindowPos(wxWindow* window, const String& section, int offset, const wxSize& minSize)
{
    const vector<wxRect> workAreas = WorkAreas();
    wxRect place = ParsePlace(PlonixApp::GetOptions().GetValue(section, k_PlaceKey, String::Null));
    if (!place.IsEmpty()) {
        place.width = std::max(place.width, minSize.x);
        place.height = std::max(place.height, minSize.y);
        place = FitToDisplays(place, workAreas);
        place.Offset(offset, offset); // now, or windows at the edge would cover each other
    }
    if (IsReachable(place, workAreas)) {
        window->SetSize(place);
    } else {
        window->CentreOnParent();
        place = window->GetRect();
        place.Offset(offset, offset);
        if (IsReachable(place, workAreas))
            window->Move(place.GetPosition());
    }

    if (window->IsShown()) // raising a hidden window would show it
        window->Raise();
}

void wxSaveWindowPos(wxTopLevelWindow* window, const String& section, int offset)
{
    if (window->IsMaximized())
        return; // keeps the place to which the user would restore it
    wxRect place = window->GetRect();
    place.Offset(-offset, -offset);
    PlonixApp::GetOptions().SetValue(
        section, k_PlaceKey,
        SFormat("%d, %d, %d, %d", place.x, place.y, place.width, place.height));
}

void wxKeepWindowPos(wxTopLevelWindow* window, const String& section)
{
    const auto index = std::make_shared<CascadeIndex>(section);
    const int offset = *index * CaptionHeight(window);
    wxSetWindowPos(window, section, offset);
    // The handler holds the number until the window is destroyed.
    window->Bind(wxEVT_CLOSE_WINDOW, [window, section, offset, index](wxCloseEvent& event) {
        event.Skip();
        wxSaveWindowPos(window, section, offset);
    });
}

void wxWidenWindow(wxTopLevelWindow* window, int width)
{
    const wxRect old = window->GetRect();
    const wxRect wide = Widen(old, width, WorkAreas());
    window->SetSize(wide);
    // Runs before the handler that saves the place, because it is bound later.
    window->Bind(wxEVT_CLOSE_WINDOW, [window, old, wide](wxCloseEvent& event) {
        event.Skip();
        wxRect place = window->GetRect();
        if (place.width != wide.width)
            return;
        place.width = old.width;
        if (place.x == wide.x)
            place.x = old.x;
        window->SetSize(place);
    });
}

CascadeIndex::CascadeIndex(const String& section) : m_Section(section)
{
    while (!UsedIndexes(section).insert(m_Index).second)
        ++m_Index;
}

CascadeIndex::~CascadeIndex()
{
    UsedIndexes(m_Section).erase(m_Index);
}

bool wxCopyTextToClipboard(const wxString& text)
{
    return wxCopyTextToClipboard(FromWx(text));
}

bool wxCopyTextToClipboard(const String& text)
{
    const wxClipboardLocker clipboard;
    if (!clipboard)
        return false;
    const bool isUTF8 = g_utf8_validate(text.c_str(), text.Length(), nullptr);
    wxTheClipboard->SetData(new EncodedText(isUTF8 ? text : FromWx(ToWx(text))));
    wxTheClipboard->Flush();
    return true;
}

}
