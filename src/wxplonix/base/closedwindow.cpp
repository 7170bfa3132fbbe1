#include "base/closedwindow.h"

#include <wx/app.h>
#include <wx/window.h>

namespace plonix {

bool IsClosed(wxWindow* window)
{
    return !window || window->IsBeingDeleted()
        || wxPendingDelete.Member(wxGetTopLevelParent(window));
}

}
