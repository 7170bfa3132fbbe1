#pragma once

#include <zelk/namedpipe.h>

namespace zelk {

/// A program's control pipe, on which requests arrive: one text a connection, no answer.
class ShutdownPipeThread {
public:
    explicit ShutdownPipeThread(const String& name);

private:
    NamedPipeServerThread m_Pipe;
};

}
