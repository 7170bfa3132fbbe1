#pragma once

#include <thread>

#include "../sockets.h"
#include "swarm.h"

namespace bench {

/// The baseline for a master: the same sockets, I/O threads and frames, but no work in between.
class BareMaster {
public:
    /// Imitates a master that sent this traffic to its engines and to its followers.
    BareMaster(const Traffic& toEngines, const Traffic& toFollowers);
    ~BareMaster();

    MasterAddress Address() const;
    /// Fills the slots of the connected engines, and refills them until `units` have been sent.
    void Start(size_t units) { m_Requested = units; }

private:
    void Serve();
    void Handle(const zmq::message_t& frame);
    void Admit(const ClientConnectMsg& client);
    void FillSlots();
    void SendUnit(zmq::socket_t& engine);

    const vector<std::string> m_EngineFrames;
    const vector<std::string> m_FollowerFrames;
    const KeyPair m_Keys = GenerateKeyPair();
    zmq::context_t m_Context{2, k_MaxSockets};
    zmq::socket_t m_In = Listen(m_Context, "tcp://127.0.0.1:*", m_Keys);
    const String m_Endpoint = m_In.get(zmq::sockopt::last_endpoint);
    map<UID, zmq::socket_t> m_Engines;
    vector<zmq::socket_t> m_Followers;
    std::atomic<size_t> m_Requested = 0;
    size_t m_UnitsLeft = 0;
    std::jthread m_Thread{&BareMaster::Serve, this};
};

}
