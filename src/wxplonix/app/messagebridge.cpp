#include "app/messagebridge.h"

#include <glib.h>

#include <wx/app.h>
#include <wx/window.h>

#include <plonix/appevents.h>
#include <plonix/message.h>
#include <wx/wxplonixapp.h>
#include <zelk/log.h>

namespace plonix {

void MessageBridge::Connect()
{
    MessageReceivedEvt::AddHandler(this, &MessageBridge::OnMessageReceived);
    MessengerConnectedEvt::AddHandler(this, &MessageBridge::OnConnected);
    MessengerDisconnectedEvt::AddHandler(this, &MessageBridge::OnDisconnected);
}

void MessageBridge::OnMessageReceived(MessageReceivedEvt&)
{
    constexpr unsigned k_Delay = 25; // milliseconds
    static std::atomic<bool> s_Waiting = false;

    // Each time the program becomes idle, the toolkit visits every window. So one time serves all
    // messages that arrive during the delay.
    if (s_Waiting.exchange(true))
        return;
    const auto wakeUp = [](void*) -> int {
        s_Waiting = false;
        wxWakeUpIdle();
        return G_SOURCE_REMOVE;
    };
    g_timeout_add(k_Delay, wakeUp, nullptr);
}

void MessageBridge::OnConnected(MessengerConnectedEvt&)
{
    ReportChange(wxPLONIX_CONNECT_EVENT);
}

void MessageBridge::OnDisconnected(MessengerDisconnectedEvt&)
{
    ReportChange(wxPLONIX_DISCONNECT_EVENT);
}

void MessageBridge::ReportChange(wxEventType type)
{
    m_UnreportedChanges.With([](int& changes) { ++changes; });
    wxTheApp->CallAfter([this, type] {
        m_UnreportedChanges.With([](int& changes) { --changes; });
        wxWakeUpIdle();

        const String name = type == wxPLONIX_CONNECT_EVENT ? "Connected" : "Disconnected";
        wxWindow* window = wxTheApp->GetTopWindow();
        if (!window)
            return LogDebug("... Ignoring Message" + name + "Evt because app has no top window");
        LogDebug("... Messenger " + name + ": translating to wxPLONIX_"
                 + (type == wxPLONIX_CONNECT_EVENT ? "CONNECT" : "DISCONNECT") + "_EVENT");
        wxCommandEvent event(type);
        event.SetEventObject(window);
        window->HandleWindowEvent(event);
    });
}

void MessageBridge::HandleMessages(wxIdleEvent& event)
{
    using Clock = std::chrono::steady_clock;
    constexpr std::chrono::milliseconds k_Slice{10};

    event.Skip();
    const auto end = Clock::now() + k_Slice;
    while (const std::shared_ptr<Message> message = NextMessage()) {
        Handle(message);
        if (Clock::now() >= end)
            return event.RequestMore();
    }
}

std::shared_ptr<Message> MessageBridge::NextMessage()
{
    std::shared_ptr<Message> message;
    if (!wxPlonixApp::IsMessageProcessingEnabled() || !wxTheApp->GetTopWindow())
        return message;
    const auto changes = m_UnreportedChanges.Lock();
    if (*changes == 0)
        m_App.GetNextMessage(message);
    return message;
}

void MessageBridge::Handle(const std::shared_ptr<Message>& message)
{
    try {
        m_App.CallMessageHandlers(message);
    } catch (...) {
        Exception::Current([&](const Exception* e) {
            LogError(String("Failed to handle ") + message->TypeName()
                     + " message: " + (e ? e->DisplayAsString() : String("unknown exception")));
        });
    }
}

}
