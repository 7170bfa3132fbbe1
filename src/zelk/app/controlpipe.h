#pragma once

#include <zelk/namedpipe.h>

namespace zelk {

/// The end of a program's control pipe on which requests arrive: one text a connection, no answer.
class ShutdownPipeThread final : public NamedPipeServerThread {
public:
    explicit ShutdownPipeThread(const String& name);
    ~ShutdownPipeThread() override;

    void OnMessage(NamedPipe* connection) override;
};

}
