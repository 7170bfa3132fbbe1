#pragma once

#include <wx/gdicmn.h>
#include <wx/string.h>

#include <zelk/path.h>

class wxTopLevelWindow;
class wxWindow;

namespace plonix {
using namespace zelk;

/// Restores the position and the size that wxSaveWindowPos stored in this section of the options, moved
/// onto the displays, or centers the window on its parent if nothing usable is stored or no display would
/// show the window. Then moves it right and down by `offset` pixels. A stored size is enlarged to `minSize`.
void wxSetWindowPos(wxWindow* window, const String& section, int offset = 0,
                    const wxSize& minSize = wxSize());
/// `offset` is that of wxSetWindowPos. Without it, each window would open farther away.
void wxSaveWindowPos(wxTopLevelWindow* window, const String& section, int offset = 0);

/// Restores the place of a window now, and saves it when the window closes. Open windows that share a
/// section are shifted, so that the user sees the title of each.
void wxKeepWindowPos(wxTopLevelWindow* window, const String& section);
/// Gives a window at least this width, as far as its display allows. Call this after wxKeepWindowPos, which
/// then still saves the old width, unless the user resizes the window.
void wxWidenWindow(wxTopLevelWindow* window, int width);

/// Counts the open windows that share a section, so that each can have an offset of its own. The number
/// of a closed window is used again.
class CascadeIndex {
public:
    explicit CascadeIndex(const String& section);
    ~CascadeIndex();
    CascadeIndex(const CascadeIndex&) = delete;
    CascadeIndex& operator=(const CascadeIndex&) = delete;

    operator int() const { return m_Index; }

private:
    const String m_Section;
    int m_Index = 0;
};

/// The text stays on the clipboard after the program has ended. Returns false if the clipboard
/// cannot be opened.
bool wxCopyTextToClipboard(const wxString& text);
bool wxCopyTextToClipboard(const String& text);

/// Opens the directory, or the directory that contains the file, in the desktop's file browser.
/// Translates the path for this machine first. Tells the user if there is no such directory.
void wxExploreFolder(const Path& path);

}
