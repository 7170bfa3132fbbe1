#include <plonix/poolmessages.h>

#include <plonix/wire.h>

namespace plonix {

void PoolMsg::Fields(Wire& wire)
{
    wire(m_Pools);
}

}
