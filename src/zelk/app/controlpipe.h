#pragma once

#include <zelk/namedpipe.h>

namespace zelk {

/// Serves a program's control pipe. Each connection carries one string and gets no reply.
class ShutdownPipeThread {
public:
    explicit ShutdownPipeThread(const String& name);

private:
    NamedPipeServerThread m_Pipe;
};

}
