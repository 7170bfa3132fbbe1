#include <gmock/gmock.h>

#include <support/print.h>
#include <zelk/inifile.h>

#include "farm/servicestart.h"

using namespace plonix;
using namespace testing;

namespace {

/// Each case installs a service, perhaps twice, and removes it again.
TEST(ServiceStart, ComesBackAsItWasWhenTheServiceIsRemoved)
{
    struct Case {
        const char* before; // empty for no value
        const char* after;
        bool machineFile;
    };
    constexpr Case k_Cases[] = {
        {"2", "2", false}, {"0", "0", false}, {"", "1", false}, {"2", "2", true}, {"", "1", true}};
    for (const Case& c : k_Cases) {
        for (const int installations : {1, 2}) {
            IniFile options;
            options.InsertSection("Configuration");
            if (*c.before)
                options.SetValue("Configuration", "StartEngine", String(c.before));
            for (int i = 0; i < installations; i++)
                LeaveStartToService(options, "Engine");
            EXPECT_EQ(options.GetValue("Configuration", "StartEngine", String()), "0");

            TakeStartFromService(options, "Engine", c.machineFile);
            EXPECT_EQ(options.GetValue("Configuration", "StartEngine", String()), c.after);
            EXPECT_FALSE(options.HasKey("Configuration", "OldStartEngine"));
        }
    }
}

TEST(ServiceStart, IsNotSetForTheMachineWithoutAnInstallation)
{
    IniFile options;
    options.SetValue("Configuration", "StartMaster", 0);
    TakeStartFromService(options, "Master", /*machineFile=*/true);
    EXPECT_FALSE(options.HasKey("Configuration", "StartMaster"));
}

}
