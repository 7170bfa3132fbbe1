#pragma once

#include <functional>

#include <plonix/message.h>

#include "base/host.h"

namespace plonix {

struct Farm;

/// When a master runs a handler.
enum class Route {
    /// A request that changes the farm. A mirror forwards it to the primary if a client sent it, and
    /// handles it if the primary did.
    Primary,
    /// A query or a local setting, which every master handles itself.
    Local,
    /// A change that only a primary sends. Ignored unless this master is a mirror and its primary
    /// sent the message.
    MirrorUpdate,
};

/// Routes each received message to its handlers.
///
/// Rows are added before the first message arrives; from then on the class is thread-safe.
class MessageHandlers {
public:
    explicit MessageHandlers(Farm& farm) : m_Farm(farm) {}

    /// The handlers of one type run in the order in which they were added.
    template <class Msg>
    void Add(Route route, void (*handler)(Farm&, const std::shared_ptr<Msg>&, const Client&))
    {
        AddRow(Msg::TYPE(), route,
               [handler](Farm& farm, const auto& message, const Client& client) {
                   handler(farm, std::static_pointer_cast<Msg>(message), client);
               });
    }

    /// Adds a `Route::MirrorUpdate` row.
    template <class Msg>
    void AddMirrorUpdate(void (*handler)(Farm&, const Msg&))
    {
        AddRow(Msg::TYPE(), Route::MirrorUpdate,
               [handler](Farm& farm, const auto& message, const Client&) {
                   handler(farm, static_cast<const Msg&>(*message));
               });
    }

    /// Runs the rows for the message's type, then the library's own handlers of that type, then the
    /// global ones. Returns false if nothing handled it. Holds no lock while handlers run.
    bool Dispatch(const std::shared_ptr<Message>& message, const Client& client) const;

private:
    using Handler = std::function<void(Farm&, const std::shared_ptr<Message>&, const Client&)>;

    struct Row {
        Route route;
        Handler handler;
    };

    void AddRow(const UID& type, Route route, Handler handler);

    Farm& m_Farm;
    map<UID, vector<Row>> m_Rows;
};

}
