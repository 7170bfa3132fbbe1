#include "shell/plonixgui.h"

#include "support/gui.h"

namespace {

TEST(PlonixGui, OpensItsMainWindow)
{
    test::StartGui(new plonix::PlonixGui);
    EXPECT_TRUE(test::PumpUntil([] { return wxTheApp->GetTopWindow()->IsShownOnScreen(); }));
}

}
