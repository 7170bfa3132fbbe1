#include "vivizuapp.h"

#include "support/gui.h"

namespace {

TEST(Vivizu, OpensItsMainWindow)
{
    test::StartGui(new plonix::VivizuApp);
    EXPECT_TRUE(test::PumpUntil([] { return wxTheApp->GetTopWindow()->IsShownOnScreen(); }));
}

}
