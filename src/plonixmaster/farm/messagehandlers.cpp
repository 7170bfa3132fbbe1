#include "farm/messagehandlers.h"

#include <plonix/clientmessages.h>
#include <plonix/plonixapp.h>
#include <zelk/calltrace.h>
#include <zelk/log.h>

#include "farm/farm.h"

namespace plonix {

void MessageHandlers::AddRow(const UID& type, Route route, Handler handler)
{
    m_Rows[type].push_back({route, std::move(handler)});
}

bool MessageHandlers::Dispatch(const std::shared_ptr<Message>& message, const Client& client) const
{
    _CallEntry here;

    if (!message) {
        LogWarning("Master asked to dispatch empty message");
        return false;
    }
    if (WouldLog(LogLevel::Debug)) {
        LogDebug("Dispatching: {" + message->MessageID().ToString() + "} " + message->TypeName()
                 + "  From: " + (client ? client->LogName() : "Master"));
    }

    const auto rows = m_Rows.find(message->Type());
    bool handled = rows != m_Rows.end();
    for (const Row& row : handled ? std::span(rows->second) : std::span<const Row>()) {
        if (row.route == Route::Primary && client && m_Farm.IsMirror())
            m_Farm.host.SendToPrimary(message);
        else if (row.route != Route::MirrorUpdate || (!client && m_Farm.IsMirror()))
            row.handler(m_Farm, message, client);
    }

    handled |= message->CallHandlers();
    handled |= message->CallGlobalHandlers();
    if (PlonixApp* app = handled ? nullptr : PlonixApp::GetPlonixApp())
        app->OnUnhandledMessage(message);
    return handled;
}

}
