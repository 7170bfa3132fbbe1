#include <gmock/gmock.h>
#include <zelk/format.h>
#include <zelk/libstatic.h>

#include <memory>
#include <thread>

#include "support/application.h"
#include "support/print.h"
#include "support/sandbox.h"

using namespace zelk;
using testing::HasSubstr;

namespace {

/// Records its notifications and runs a callback for each.
class Observer : public LibStatic {
public:
    using Callback = std::function<void(Observer&)>;

    Observer(const char* name, vector<String>& events, Callback onStartup, Callback onCleanup)
        : LibStatic(name),
          m_Events(events),
          m_OnStartup(onStartup),
          m_OnCleanup(onCleanup)
    {
    }
    ~Observer() override { m_Events.push_back(LibStaticName() + " destroyed"); }

    using LibStatic::Retire;

private:
    void OnLibStartup(CommandLine&) override
    {
        m_Events.push_back(LibStaticName() + (IsLibStarted() ? " started" : " started too early"));
        m_OnStartup(*this);
    }
    void OnLibCleanup() override
    {
        m_Events.push_back(LibStaticName() + (IsLibStarted() ? " ended too early" : " ended"));
        m_OnCleanup(*this);
    }

    vector<String>& m_Events;
    Callback m_OnStartup;
    Callback m_OnCleanup;
};

}

TEST(LibStatic, IsNotifiedEvenIfOthersThrowOrAreDeleted)
{
    const auto nothing = [](Observer&) {};
    const auto fail = [](Observer&) { Exception::Throw("M", "", 1, "No"); };
    const auto throwInteger = [](Observer&) { throw 1; };
    const auto deleteItself = [](Observer& self) { delete &self; };
    // Simulates a thread that exits while it is being notified.
    const auto retireElsewhere = [](Observer& self) {
        std::thread([&] { Observer::Retire(&self); }).join();
        EXPECT_EQ(self.LibStaticName(), "retiring") << "It was deleted during its notification";
    };

    vector<String> events;
    Observer failing("failing", events, fail, fail);
    Observer odd("odd", events, throwInteger, nothing);
    new Observer("deleting", events, nothing, deleteItself);
    new Observer("retiring", events, nothing, retireElsewhere);
    Observer::Retire(new Observer("retired", events, nothing, nothing));
    EXPECT_THAT(events, testing::ElementsAre("retired destroyed"));
    events.clear();

    // Whichever of the two is notified of cleanup first destroys the other.
    std::unique_ptr<Observer> pair[2];
    for (int i : {0, 1})
        pair[i] = std::make_unique<Observer>("one of two", events, nothing,
                                             [&pair, i](Observer&) { pair[1 - i].reset(); });

    EXPECT_FALSE(LibStatic::IsLibStarted());
    CommandLine commandLine("test -LogFolder \"" + test::Folder() + "/logs\"");
    ASSERT_TRUE(Application::GetApplication()->Startup(commandLine));
    EXPECT_TRUE(LibStatic::IsLibStarted());
    EXPECT_THAT(events,
                testing::UnorderedElementsAre("failing started", "odd started", "deleting started",
                                              "retiring started", "one of two started",
                                              "one of two started"));
    events.clear();

    test::EndApplication();
    EXPECT_THAT(events,
                testing::UnorderedElementsAre("failing ended", "odd ended", "deleting ended",
                                              "deleting destroyed", "retiring ended",
                                              "retiring destroyed", "one of two ended",
                                              "one of two destroyed"));

    const auto describe = [](const Observer& observer) {
        return SFormat("LibStatic %p (%s)", static_cast<const void*>(&observer),
                       observer.LibStaticName().c_str());
    };
    const std::string log = test::Logged();
    EXPECT_THAT(log, HasSubstr("Caught Exception in lib startup method of: " + describe(failing)));
    EXPECT_THAT(log,
                HasSubstr("Unknown exception caught in lib startup method of: " + describe(odd)));
    EXPECT_THAT(log, HasSubstr("Caught exception in lib cleanup method of: " + describe(failing)));
}
