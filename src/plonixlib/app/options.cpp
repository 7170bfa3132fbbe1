#include <plonix/plonixapp.h>

namespace plonix {

OptionsFile& PlonixApp::GetOptions()
{
    // Never destroyed: threads may read options while the program exits.
    static OptionsFile& options = *new OptionsFile(/*locked=*/true);
    return options;
}

PlonixApp* PlonixApp::GetPlonixApp()
{
    return dynamic_cast<PlonixApp*>(Application::GetApplication());
}

}
