#pragma once

#include <wx/app.h>

namespace plonix {

class PlonixGuiApp : public wxApp {
public:
    bool OnInit() override;
};

}
