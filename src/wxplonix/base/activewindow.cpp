#include <wx/activewindow.h>

#include <wx/toplevel.h>

#include "base/openmenu.h"

namespace plonix {

bool ParentIsActive(wxWindow* window)
{
    auto* const parent = dynamic_cast<wxTopLevelWindow*>(wxGetTopLevelParent(window));
    return !IsAnyMenuOpen() && (!parent || parent->IsActive());
}

}
