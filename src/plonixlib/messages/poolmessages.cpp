#include <plonix/poolmessages.h>

#include <plonix/wire.h>

namespace plonix {

void PoolMsg::Fields(Wire& wire)
{
    wire(m_Pools);
}

std::optional<UID> FindPool(const String& text, const map<UID, String>& pools)
{
    if (text %= "Whole System")
        return UID::Null;
    if (UID id; id.FromString(text))
        return id;
    for (const auto& [id, name] : pools) {
        if (name %= text)
            return id;
    }
    return std::nullopt;
}

}
