#pragma once

#include <plonix/hangcheck.h>
#include <zelk/thread.h>
#include <zelk/trigger.h>

#include "role/splitcheck.h"

namespace plonix {

/// Answers the programs that search for the master, and searches for a second primary. Runs for as
/// long as the object exists.
class DatagramListenerThread final : private Thread {
public:
    DatagramListenerThread(Host& host, unsigned short port, Takeover takeover = {});
    ~DatagramListenerThread() override;

private:
    static constexpr std::chrono::seconds k_FirstBackOff{5};

    bool Startup() override;
    bool Execute() override;
    bool OnException(const Exception* e) override;

    void Answer(const String& datagram);

    const Host& m_Host;
    const unsigned short m_Port;
    Trigger m_Stop;

    // Used only by the thread.
    UDPSocketListener m_Socket;
    HangCheck m_HangCheck;
    LocateResponder m_Responder;
    SplitCheck m_SplitCheck;
    std::chrono::seconds m_BackOff = k_FirstBackOff; // while another program has the port
};

}
