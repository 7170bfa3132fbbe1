#pragma once

#include <wx/app.h>

namespace plonix {

class VivizuApp : public wxApp {
public:
    bool OnInit() override;
};

}
