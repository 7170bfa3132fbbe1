#include <plonix/clienttype.h>
#include <plonix/messenger.h>
#include <zelk/format.h>
#include <zelk/guarded.h>
#include <zelk/log.h>

namespace plonix {
namespace {

struct ClientIdentity {
    UID id{true};
    int type = k_OrdinaryClient;
};

Guarded<ClientIdentity>& OwnIdentity()
{
    static auto& identity = *new Guarded<ClientIdentity>;
    return identity;
}

}

void Messenger::SetClientInfo(const UID& id, int type)
{
    OwnIdentity().Exchange({id, type});
    LogInfo("ClientID: {" + id.ToString() + SFormat("}  Type: %d", type));
}

UID Messenger::ClientID()
{
    return OwnIdentity().Lock()->id;
}

int Messenger::ClientType()
{
    return OwnIdentity().Lock()->type;
}

}
