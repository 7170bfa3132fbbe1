#pragma once

#include <wx/wxppanel.h>

namespace plonix {

class wxpStaticText;

/// The base of the info pane's pages. A page is hidden until the pane shows it.
class InfoPanel : public wxpPanel {
public:
    explicit InfoPanel(wxWindow* parent);

    /// The pane removes the page. Overrides stop following their record.
    virtual void DoHide();
    /// The page has become the current one of its tabs.
    virtual void Redraw();

    /// `sizeChange` is in points.
    static wxpStaticText* NewStatic(wxWindow* parent, const wxString& label, bool bold = false,
                                    bool italic = false, int sizeChange = 0);
};

}
