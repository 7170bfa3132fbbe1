#include "framewatchapp.h"

#include "support/gui.h"

namespace {

TEST(Framewatch, OpensItsMainWindow)
{
    test::StartGui(new plonix::FramewatchApp);
    EXPECT_TRUE(test::PumpUntil([] { return wxTheApp->GetTopWindow()->IsShownOnScreen(); }));
}

}
