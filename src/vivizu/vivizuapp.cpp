#include "vivizuapp.h"

#include <wx/frame.h>

namespace plonix {

bool VivizuApp::OnInit()
{
    return (new wxFrame(nullptr, wxID_ANY, "Vivizu"))->Show();
}

}
