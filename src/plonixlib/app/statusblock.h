#pragma once

namespace plonix {

/// The answer of an InfoServer, as it is sent. Memory sizes are in megabytes, little-endian.
struct [[gnu::packed]] StatusBlock {
    unsigned char valid;
    unsigned int totalPhysical;
    unsigned int totalVirtual;
    unsigned int availPhysical;
    unsigned int availVirtual;
    unsigned char cpu;
};

}
