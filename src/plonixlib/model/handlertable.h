#pragma once

#include <memory>

#include <plonix/product.h>
#include <zelk/guarded.h>

namespace plonix {

/// Callbacks by case-sensitive name. Thread-safe.
template <class Handler>
class HandlerTable {
public:
    /// The process's table for this type of callback.
    static HandlerTable& Instance()
    {
        static auto& table = *new HandlerTable;
        return table;
    }

    /// Replaces a handler with the same name; calls to it that are in progress are not disturbed.
    void Install(const String& name, Handler handler)
    {
        auto shared = std::make_shared<const Handler>(std::move(handler));
        m_Handlers.With([&](Handlers& handlers) { handlers[name].swap(shared); });
    }

    /// Returns null if there is no such handler.
    std::shared_ptr<const Handler> Find(const String& name) const
    {
        const auto handlers = m_Handlers.Read();
        const auto found = handlers->find(name);
        return found == handlers->end() ? nullptr : found->second;
    }

    vector<String> Names() const
    {
        vector<String> names;
        for (const auto handlers = m_Handlers.Read(); const auto& [name, handler] : *handlers)
            names.push_back(name);
        return names;
    }

private:
    using Handlers = map<String, std::shared_ptr<const Handler>>;

    SharedGuarded<Handlers> m_Handlers;
};

using GetHandlers = HandlerTable<Product::GetHandler>;
using SetHandlers = HandlerTable<Product::SetHandler>;

}
