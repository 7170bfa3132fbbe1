#include "host.h"

#include <plonix/clientmessages.h>

namespace plonix {

String NameOf(const Client& client, const char* otherwise)
{
    return client ? client->Name() : String(otherwise);
}

}
