#include <thread>

#include <plonix/appevents.h>
#include <plonix/messenger.h>
#include <plonix/poolmessages.h>
#include <wx/wxplonixapp.h>
#include <wx/wxplonixframe.h>

#include "support/gui.h"

using namespace plonix;

namespace {

void Work(std::chrono::microseconds duration)
{
    const auto end = std::chrono::steady_clock::now() + duration;
    while (std::chrono::steady_clock::now() < end) {}
}

/// A program without a connection, whose test plays the messenger.
class MessageProgram : public wxPlonixApp {
public:
    bool Startup(CommandLine&) override
    {
        DeletePoolMsg::s_Signal.Connect(this, &MessageProgram::OnDeletePool);
        window = new wxPlonixFrame("Messages");
        window->Bind(wxEVT_PAINT, [this](wxPaintEvent&) {
            const wxPaintDC dc(window);
            ++paints;
            window->CallAfter([this] { window->Refresh(); });
        });
        for (const auto& type : {wxPLONIX_CONNECT_EVENT, wxPLONIX_DISCONNECT_EVENT}) {
            window->Bind(type, [this](wxCommandEvent& event) {
                seen.push_back(event.GetEventType() == wxPLONIX_CONNECT_EVENT ? "connect"
                                                                              : "disconnect");
            });
        }
        return window->Show();
    }

    void OnDeletePool(const std::shared_ptr<DeletePoolMsg>&)
    {
        seen.push_back("message");
        if (onMessage)
            onMessage();
    }

    size_t Messages() const { return std::ranges::count(seen, "message"); }

    wxPlonixFrame* window = nullptr;
    std::function<void()> onMessage;
    vector<std::string> seen;
    int paints = 0;
};

class Messages : public testing::Test {
protected:
    void SetUp() override
    {
        test::StartGui(&m_App);
        ASSERT_TRUE(test::PumpUntil([&] { return m_App.paints > 0; }));
    }

    static void Receive(int count = 1)
    {
        for (int i = 0; i < count; ++i)
            SSendMessageToSelf(DeletePoolMsg::Create());
    }

    MessageProgram& m_App = *new MessageProgram;
};

TEST_F(Messages, LetTheWindowRepaintWhileManyArrive)
{
    constexpr int k_Count = 50'000;
    constexpr int k_ExpectedPaints = 20; // each second; the handlers alone take one

    m_App.onMessage = [] { Work(std::chrono::microseconds(20)); };
    const int before = m_App.paints;
    std::thread messenger([] { Receive(k_Count); });
    EXPECT_TRUE(test::PumpUntil([&] { return m_App.seen.size() == k_Count; }));
    messenger.join();
    EXPECT_GE(m_App.paints - before, k_ExpectedPaints);
}

TEST_F(Messages, FollowTheChangeOfTheConnectionThatTheyBelongTo)
{
    std::thread([] {
        Receive(2);
        MessengerDisconnectedEvt().Trigger();
        MessengerConnectedEvt().Trigger();
        Receive(2);
    }).join();

    EXPECT_TRUE(test::PumpUntil([&] { return m_App.seen.size() == 6; }));
    // The program has not taken the first two messages when it learns that their connection ended.
    EXPECT_THAT(
        m_App.seen,
        testing::ElementsAre("disconnect", "connect", "message", "message", "message", "message"));
}

TEST_F(Messages, WaitWhileTheirProcessingIsDisabled)
{
    wxPlonixApp::DisableMessageProcessing();
    Receive(3);
    bool idle = false;
    m_App.window->Bind(wxEVT_IDLE, [&](wxIdleEvent&) { idle = true; });
    EXPECT_TRUE(test::PumpUntil([&] { return idle; }));
    EXPECT_EQ(m_App.Messages(), 0);

    wxPlonixApp::EnableMessageProcessing();
    EXPECT_TRUE(test::PumpUntil([&] { return m_App.Messages() == 3; }));
}

TEST_F(Messages, SurviveAFailureOfTheirHandler)
{
    m_App.onMessage = [] { throw std::runtime_error("broken handler"); };
    Receive(2);
    EXPECT_TRUE(test::PumpUntil([&] { return m_App.Messages() == 2; }));
}

}
