#include "messages/clientidentity.h"

#include <plonix/clienttype.h>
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

UID OwnClientID()
{
    return OwnIdentity().Lock()->id;
}

int OwnClientType()
{
    return OwnIdentity().Lock()->type;
}

void SetOwnClientInfo(const UID& id, int type)
{
    OwnIdentity().Exchange({id, type});
    LogInfo("ClientID: {" + id.ToString() + SFormat("}  Type: %d", type));
}

}
