#include <wx/wxtimed.h>

#include <optional>

#include "support/gui.h"

using namespace plonix;

namespace {

using Timed = test::Gui;

struct Counter : wxTimed {
    void OnTimer() override
    {
        ++calls;
        if (onTimer)
            onTimer();
    }

    int calls = 0;
    std::function<void()> onTimer;
};

struct Receiver : HasSlots<ThreadPolicy::LocalThreaded> {
    Receiver()
    {
        wxTimed::s_Timer0100.Connect(this, &Receiver::OnTimer0100);
        wxTimed::s_Timer0250.Connect(this, &Receiver::OnTimer0250);
    }
    void OnTimer0100() { ++fast; }
    void OnTimer0250() { ++slow; }

    int fast = 0;
    int slow = 0;
};

TEST_F(Timed, KeepsTheRatesOfItsSignals)
{
    const Receiver receiver;
    const Counter counter;
    EXPECT_TRUE(test::PumpUntil([&] { return receiver.fast == 11; }));
    // The 21st tick of 50 ms has passed. Both began with the first one.
    EXPECT_EQ(receiver.slow, 5);
    EXPECT_EQ(counter.calls, 5);
}

TEST_F(Timed, CanDestroyAndCreateObjectsInAHandler)
{
    std::optional<Counter> victims[2];
    std::optional<Counter> created;
    for (int i : {0, 1}) {
        victims[i].emplace();
        victims[i]->onTimer = [&, i] { // whichever is called first destroys the other
            victims[1 - i].reset();
            if (!created)
                created.emplace();
        };
    }
    EXPECT_TRUE(test::PumpUntil([&] { return created && created->calls > 0; }));
    EXPECT_NE(victims[0].has_value(), victims[1].has_value());
}

}
