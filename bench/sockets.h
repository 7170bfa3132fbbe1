#pragma once

#include <sys/resource.h>

#include <zmq.hpp>

#include <plonix/frame.h>
#include <plonix/keys.h>

/// Plain ZeroMQ sockets with CURVE, and the farm's frames without a messenger.
namespace bench {

using namespace plonix;

inline constexpr int k_MaxSockets = 4095;
inline constexpr size_t k_SenderOffset = 12;
inline constexpr size_t k_TypeOffset = 28;

/// A thousand clients need several descriptors each.
inline void RaiseFileLimit()
{
    rlimit files;
    getrlimit(RLIMIT_NOFILE, &files);
    files.rlim_cur = files.rlim_max;
    setrlimit(RLIMIT_NOFILE, &files);
}

inline zmq::socket_t Listen(zmq::context_t& context, const String& endpoint, const KeyPair& keys)
{
    zmq::socket_t socket(context, zmq::socket_type::pull);
    socket.set(zmq::sockopt::backlog, k_MaxSockets);
    socket.set(zmq::sockopt::curve_server, true);
    socket.set(zmq::sockopt::curve_secretkey, keys.secretKey.c_str());
    socket.bind(endpoint.c_str());
    return socket;
}

inline zmq::socket_t Dial(zmq::context_t& context, const String& endpoint, const String& serverKey)
{
    static const KeyPair own = GenerateKeyPair();
    zmq::socket_t socket(context, zmq::socket_type::push);
    socket.set(zmq::sockopt::linger, 0);
    socket.set(zmq::sockopt::curve_serverkey, serverKey.c_str());
    socket.set(zmq::sockopt::curve_publickey, own.publicKey.c_str());
    socket.set(zmq::sockopt::curve_secretkey, own.secretKey.c_str());
    socket.connect(endpoint.c_str());
    return socket;
}

inline zmq::message_t Receive(zmq::socket_t& socket)
{
    zmq::message_t frame;
    static_cast<void>(socket.recv(frame));
    return frame;
}

inline std::string FrameOf(Message& message, const UID& sender)
{
    std::string frame(FrameSize(message), '\0');
    WriteFrame(message, frame.data());
    std::copy_n(sender.BinaryData(), sizeof(UID), frame.begin() + k_SenderOffset);
    return frame;
}

inline UID SenderOf(const zmq::message_t& frame)
{
    return UID(frame.data<unsigned char>() + k_SenderOffset);
}

inline UID TypeOf(const zmq::message_t& frame)
{
    return UID(frame.data<unsigned char>() + k_TypeOffset);
}

/// The frame must hold a message of this type.
template <class Msg>
std::shared_ptr<Msg> Unpack(const zmq::message_t& frame)
{
    const std::string_view bytes = frame.to_string_view();
    return Msg::From(ReadFrameBody(ReadFrameHeader(bytes), bytes));
}

}
