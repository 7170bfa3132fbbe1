#include "vivizuapp.h"

wxIMPLEMENT_APP(plonix::VivizuApp);
