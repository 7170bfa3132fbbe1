#include "farm/administratormode.h"

namespace plonix {

unsigned int AdministrateHash(const String& password)
{
    constexpr unsigned int k_Step = 5;

    unsigned int hash = 0;
    unsigned int shift = 0;
    for (const char c : password) {
        hash += static_cast<unsigned int>(static_cast<unsigned char>(c)) << shift;
        shift = (shift + k_Step) % 32;
    }
    return hash;
}

}
