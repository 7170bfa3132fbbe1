#include "plonixguiapp.h"

#include <wx/frame.h>

namespace plonix {

bool PlonixGuiApp::OnInit()
{
    return (new wxFrame(nullptr, wxID_ANY, "Plonix"))->Show();
}

}
