#include "framewatchapp.h"

wxIMPLEMENT_APP(plonix::FramewatchApp);
