#include "support/sandbox.h"

#include <gmock/gmock.h>
#include <zelk/application.h>

int main(int argc, char** argv)
{
    test::EnterSandbox(argv);

    // A plain fork would lose the library's threads.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    testing::InitGoogleMock(&argc, argv);
    zelk::EndProgram(RUN_ALL_TESTS());
}
