#include "shell/plonixguiapp.h"

wxIMPLEMENT_APP(plonix::PlonixGuiApp);
