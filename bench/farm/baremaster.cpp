#include "baremaster.h"

#include <cmath>

#include <plonix/infomessages.h>

namespace bench {
namespace {

/// Returns frames of the types, the number and the average sizes that one unit caused.
vector<std::string> FramesOfOneUnit(Traffic traffic)
{
    const double units = std::max<size_t>(traffic[FinishedWorkMsg::TYPE()].frames, 1);
    vector<std::string> frames;
    for (const auto& [type, volume] : traffic) {
        // Units that were still running count too, so a share can be slightly off a whole number.
        for (long i = std::lround(volume.frames / units); i > 0; --i) {
            std::string& frame = frames.emplace_back(volume.bytes / volume.frames, '\0');
            std::copy_n(type.BinaryData(), sizeof type, frame.begin() + k_TypeOffset);
        }
    }
    return frames;
}

void SendAll(zmq::socket_t& socket, const vector<std::string>& frames)
{
    for (const std::string& frame : frames)
        socket.send(zmq::buffer(frame));
}

}

BareMaster::BareMaster(const Traffic& toEngines, const Traffic& toFollowers)
    : m_EngineFrames(FramesOfOneUnit(toEngines)),
      m_FollowerFrames(FramesOfOneUnit(toFollowers))
{
}

BareMaster::~BareMaster()
{
    m_Context.shutdown();
}

MasterAddress BareMaster::Address() const
{
    return {m_Endpoint.RightLast(":").Int(), m_Keys.publicKey};
}

void BareMaster::Serve()
try {
    m_In.set(zmq::sockopt::rcvtimeo, 1);
    while (true) {
        if (zmq::message_t frame; m_In.recv(frame))
            Handle(frame);
        if (m_Requested > 0)
            FillSlots();
    }
} catch (const zmq::error_t& e) {
    if (e.num() != ETERM)
        throw;
}

void BareMaster::Handle(const zmq::message_t& frame)
{
    if (const UID type = TypeOf(frame); type == FinishedWorkMsg::TYPE())
        SendUnit(m_Engines.at(SenderOf(frame)));
    else if (type == ClientConnectMsg::TYPE())
        Admit(*Unpack<ClientConnectMsg>(frame));
}

void BareMaster::Admit(const ClientConnectMsg& client)
{
    zmq::socket_t socket = Dial(m_Context, client.m_ListenAddress, client.m_PublicKey);
    SendAll(socket, {FrameOf(*EndEngineInfoMsg::Create(), UID::Null)});
    if (client.ClientType() == k_EngineClient)
        m_Engines[client.ID()] = std::move(socket);
    else
        m_Followers.push_back(std::move(socket));
}

void BareMaster::FillSlots()
{
    m_UnitsLeft = m_Requested.exchange(0);
    for (size_t slot = 0; slot < Swarm::k_Slots; ++slot) {
        for (auto& [id, engine] : m_Engines)
            SendUnit(engine);
    }
}

void BareMaster::SendUnit(zmq::socket_t& engine)
{
    if (m_UnitsLeft == 0)
        return;

    --m_UnitsLeft;
    SendAll(engine, m_EngineFrames);
    for (zmq::socket_t& follower : m_Followers)
        SendAll(follower, m_FollowerFrames);
}

}
