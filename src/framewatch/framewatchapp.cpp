#include "framewatchapp.h"

#include <wx/frame.h>

namespace plonix {

bool FramewatchApp::OnInit()
{
    return (new wxFrame(nullptr, wxID_ANY, "Framewatch"))->Show();
}

}
