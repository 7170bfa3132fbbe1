#pragma once

#include <wx/app.h>

namespace plonix {

class FramewatchApp : public wxApp {
public:
    bool OnInit() override;
};

}
