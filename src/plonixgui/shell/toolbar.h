#pragma once

#include <wx/wxppanel.h>

#include "menus/menurow.h"

namespace plonix {

struct ToolButton;

/// The toolbar of the main window: groups of image buttons that repeat menu commands. The user can
/// fold each group.
class wxPlonixToolbar : public wxpPanel {
public:
    explicit wxPlonixToolbar(wxWindow* parent);

    /// Replaces the buttons by those that are offered now.
    void Rebuild(const MenuState& state);

private:
    class Button;
    class GroupHandle;

    void AddGroup(const vector<const ToolButton*>& buttons, size_t number);
};

}
