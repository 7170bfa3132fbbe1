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

/// Notes what it hears, and does something about it.
class Hearer : public LibStatic {
public:
    using Deed = std::function<void(Hearer&)>;

    Hearer(const char* name, vector<String>& heard, Deed atStart, Deed atEnd)
        : LibStatic(name),
          m_Heard(heard),
          m_AtStart(atStart),
          m_AtEnd(atEnd)
    {
    }
    ~Hearer() override { m_Heard.push_back(LibStaticName() + " gone"); }

    using LibStatic::Retire;

private:
    void OnLibStartup(CommandLine&) override
    {
        m_Heard.push_back(LibStaticName() + (IsLibStarted() ? " started" : " started too early"));
        m_AtStart(*this);
    }
    void OnLibCleanup() override
    {
        m_Heard.push_back(LibStaticName() + (IsLibStarted() ? " ended too early" : " ended"));
        m_AtEnd(*this);
    }

    vector<String>& m_Heard;
    Deed m_AtStart;
    Deed m_AtEnd;
};

}

TEST(LibStatic, HearsOfStartAndEndWhateverOthersDo)
{
    const auto nothing = [](Hearer&) {};
    const auto fail = [](Hearer&) { Exception::Throw("M", "", 1, "No"); };
    const auto failOddly = [](Hearer&) { throw 1; };
    const auto deleteItself = [](Hearer& self) { delete &self; };
    // As a thread does that ends while it is told to.
    const auto retireElsewhere = [](Hearer& self) {
        std::thread([&] { Hearer::Retire(&self); }).join();
        EXPECT_EQ(self.LibStaticName(), "retiring") << "It has gone while it was told";
    };

    vector<String> heard;
    Hearer failing("failing", heard, fail, fail);
    Hearer odd("odd", heard, failOddly, nothing);
    new Hearer("deleting", heard, nothing, deleteItself);
    new Hearer("retiring", heard, nothing, retireElsewhere);
    Hearer::Retire(new Hearer("retired", heard, nothing, nothing));
    EXPECT_THAT(heard, testing::ElementsAre("retired gone"));
    heard.clear();

    // One of the two goes when the other one hears of the end: whichever is told first.
    std::unique_ptr<Hearer> pair[2];
    for (int i : {0, 1})
        pair[i] = std::make_unique<Hearer>("one of two", heard, nothing,
                                           [&pair, i](Hearer&) { pair[1 - i].reset(); });

    EXPECT_FALSE(LibStatic::IsLibStarted());
    CommandLine commandLine("test -LogFolder \"" + test::Folder() + "/logs\"");
    ASSERT_TRUE(Application::GetApplication()->Startup(commandLine));
    EXPECT_TRUE(LibStatic::IsLibStarted());
    EXPECT_THAT(heard,
                testing::UnorderedElementsAre("failing started", "odd started", "deleting started",
                                              "retiring started", "one of two started",
                                              "one of two started"));
    heard.clear();

    test::EndApplication();
    EXPECT_THAT(heard,
                testing::UnorderedElementsAre("failing ended", "odd ended", "deleting ended",
                                              "deleting gone", "retiring ended", "retiring gone",
                                              "one of two ended", "one of two gone"));

    const auto describe = [](const Hearer& hearer) {
        return SFormat("LibStatic %p (%s)", static_cast<const void*>(&hearer),
                       hearer.LibStaticName().c_str());
    };
    const std::string log = test::Logged();
    EXPECT_THAT(log, HasSubstr("Caught Exception in lib startup method of: " + describe(failing)));
    EXPECT_THAT(log,
                HasSubstr("Unknown exception caught in lib startup method of: " + describe(odd)));
    EXPECT_THAT(log, HasSubstr("Caught exception in lib cleanup method of: " + describe(failing)));
}
