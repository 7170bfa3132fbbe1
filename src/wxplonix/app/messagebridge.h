#pragma once

#include <wx/event.h>

#include <plonix/event.h>
#include <plonix/plonixclientapp.h>
#include <zelk/guarded.h>

namespace plonix {

struct MessageReceivedEvt;
struct MessengerConnectedEvt;
struct MessengerDisconnectedEvt;

/// Brings the master's messages and the changes of the connection to the GUI thread.
///
/// Both arrive on the messenger's thread. A change is reported to the main window before the
/// messages that follow it are handled.
class MessageBridge : public Receiver {
public:
    explicit MessageBridge(PlonixClientApp& app) : m_App(app) {}
    ~MessageBridge() override { DisconnectAll(); }

    void Connect();

    /// Handles waiting messages, but only for a short time, so that windows are painted and react to
    /// input while many messages arrive. Requests another idle event if some are left.
    void HandleMessages(wxIdleEvent& event);

private:
    void OnMessageReceived(MessageReceivedEvt&);
    void OnConnected(MessengerConnectedEvt&);
    void OnDisconnected(MessengerDisconnectedEvt&);

    void ReportChange(wxEventType type);
    std::shared_ptr<Message> NextMessage();
    void Handle(const std::shared_ptr<Message>& message);

    PlonixClientApp& m_App;
    /// Changes of the connection that the main window does not know about yet. No message may be
    /// taken from the messenger meanwhile.
    Guarded<int> m_UnreportedChanges;
};

}
