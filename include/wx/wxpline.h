#pragma once

#include <wx/wxppanel.h>

namespace plonix {

/// A horizontal line that separates the rows of a dialog.
class wxpLine : public wxpPanel {
public:
    explicit wxpLine(wxWindow* parent);

private:
    void Paint(wxPaintEvent& event);
};

} // namespace plonix
