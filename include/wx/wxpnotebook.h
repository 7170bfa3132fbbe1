#pragma once

#include <wx/wxpcolormanaged.h>

#include <zelk/string.h>

#include <wx/aui/auibook.h>

namespace plonix {
using namespace zelk;

/// Pages in groups of tabs that the user can drag and split. Remembers their arrangement.
class wxpNotebook : public wxAuiNotebook, public wxpColorManaged {
public:
    /// The arrangement is stored under `layoutKey`, or not at all if that is empty.
    explicit wxpNotebook(wxWindow* parent, int id = wxID_ANY, const String& layoutKey = {});

    /// Call this after the pages have been added. Returns false if nothing usable is stored.
    bool LoadLayout();
    void SaveLayout();

    wxString SavePerspective() const;
    /// Returns false, and keeps the current arrangement, if the string is unusable.
    bool LoadPerspective(const wxString& perspective);

    bool IsShownOnScreen() const override;

protected:
    int DoModifySelection(size_t page, bool events) override;

private:
    void OnKey(wxKeyEvent& event);
    void OnTabDragged(wxAuiNotebookEvent& event);
    void OnTabDropped(wxAuiNotebookEvent& event);
    wxAuiTabCtrl* TabsOf(wxWindow* pane);
    wxAuiTabCtrl* TabsOfPage(size_t page);
    void MovePage(size_t page, wxAuiTabCtrl* to);

    String m_LayoutKey;
    bool m_KeepFocus = false;
};

} // namespace plonix
