#include "shell/plonixguiapp.h"

#include "support/gui.h"

namespace {

TEST(PlonixGui, OpensItsMainWindow)
{
    test::StartGui(new plonix::PlonixGuiApp);
    EXPECT_TRUE(test::PumpUntil([] { return wxTheApp->GetTopWindow()->IsShownOnScreen(); }));
}

}
