#pragma once

#include <zmq.hpp>

#include <algorithm>
#include <cstring>
#include <optional>
#include <stdexcept>
#include <string>
#include <thread>

/// A master and a client written with plain ZeroMQ calls. They share no code with the library, so
/// they also check its wire format.
namespace test::raw {

using namespace std::chrono_literals;

/// Only a failing test waits this long.
inline constexpr int k_PatienceMs = 60'000;

inline std::string Id(std::string text)
{
    std::erase(text, '-');
    std::string bytes;
    for (size_t i = 0; i < text.size(); i += 2)
        bytes += static_cast<char>(std::stoi(text.substr(i, 2), nullptr, 16));
    return bytes;
}

inline const std::string k_NullId(16, '\0');
inline const std::string k_Connect = Id("686cac19-9d9a-4872-bf13-9774fa219e98");
inline const std::string k_MasterInfo = Id("4339acc9-278d-4d7c-a9b3-39a2bfd9ab16");
inline const std::string k_KeepAlive = Id("3c5d3976-fae0-4608-93b6-408600a3d51d");
inline const std::string k_Disconnect = Id("f9680b90-7e54-44db-bb4e-03ddc93053b4");
inline const std::string k_Shutdown = Id("a5da7ef2-1369-4456-b357-f69f29f65ccb");
/// RequestFailedMsg, whose body is one string.
inline const std::string k_Text = Id("8c77092a-e2c1-44fd-9bc7-83b3768b6a4f");

template <class T>
std::string Bytes(T number)
{
    return {reinterpret_cast<const char*>(&number), sizeof number};
}

inline std::string Str(const std::string& text)
{
    return Bytes<int32_t>(text.size()) + text;
}

inline std::string Frame(const std::string& sender, const std::string& type,
                         const std::string& body = "")
{
    constexpr int64_t k_UnixEpochMs = 62'135'596'800'000;
    const int64_t now = k_UnixEpochMs + std::chrono::system_clock::now().time_since_epoch() / 1ms;
    return Bytes(now) + Bytes<uint16_t>(0) + Bytes<uint16_t>(64) + sender + type
        + std::string(16, 'm') + k_NullId + Bytes<uint32_t>(0x401B00F0) + body;
}

struct Received {
    std::string sender;
    std::string type;
    std::string messageId;
    std::string body;

    /// The strings of the body, which start at `offset`.
    std::string String(size_t index = 0, size_t offset = 0) const
    {
        int32_t length;
        std::memcpy(&length, body.substr(offset, 4).append(4, '\0').data(), 4);
        return index == 0 ? body.substr(offset + 4, length)
                          : String(index - 1, offset + 4 + length);
    }
};

struct Keys {
    Keys() { zmq_curve_keypair(publicKey, secretKey); }

    char publicKey[41];
    char secretKey[41];
};

class Peer {
public:
    void Send(const std::string& frame)
    {
        if (!m_Out.send(zmq::buffer(frame)))
            throw std::runtime_error("The peer accepts nothing");
    }

    /// Closes the outgoing connection. Messages still arrive.
    void HangUp() { m_Out.close(); }

    Received Receive()
    {
        zmq::message_t message;
        if (!m_In.recv(message))
            throw std::runtime_error("Nothing arrived");
        const std::string frame = message.to_string();
        return {frame.substr(12, 16), frame.substr(28, 16), frame.substr(44, 16), frame.substr(80)};
    }

    Received ReceiveSkippingKeepAlives()
    {
        Received received = Receive();
        while (received.type == k_KeepAlive)
            received = Receive();
        return received;
    }

    std::string ReceiveText()
    {
        const Received received = ReceiveSkippingKeepAlives();
        return received.type == k_Text ? received.String() : "(another type)";
    }

protected:
    /// Port 0 is any port. Returns the endpoint.
    std::string Listen(int port, const Keys& keys, const std::string& host = "127.0.0.1")
    {
        m_In = Socket(zmq::socket_type::pull);
        m_In.set(zmq::sockopt::curve_server, true);
        m_In.set(zmq::sockopt::curve_secretkey, keys.secretKey);
        m_In.bind("tcp://" + host + ":" + (port ? std::to_string(port) : "*"));
        return m_In.get(zmq::sockopt::last_endpoint);
    }

    void Dial(const std::string& endpoint, const std::string& serverKey)
    {
        const Keys own;
        m_Out = Socket(zmq::socket_type::push);
        m_Out.set(zmq::sockopt::curve_serverkey, serverKey);
        m_Out.set(zmq::sockopt::curve_publickey, own.publicKey);
        m_Out.set(zmq::sockopt::curve_secretkey, own.secretKey);
        m_Out.connect(endpoint);
    }

private:
    zmq::socket_t Socket(zmq::socket_type type)
    {
        zmq::socket_t socket(m_Context, type);
        socket.set(zmq::sockopt::linger, 0);
        socket.set(zmq::sockopt::rcvtimeo, k_PatienceMs);
        socket.set(zmq::sockopt::sndtimeo, k_PatienceMs);
        return socket;
    }

    zmq::context_t m_Context; // its own, so that destroying the peer frees its port at once
    zmq::socket_t m_In;
    zmq::socket_t m_Out;
};

class Master : public Peer {
public:
    Master(int port, const Keys& keys, const std::string& host = "127.0.0.1")
    {
        Listen(port, keys, host);
    }

    /// Waits for a client's request and connects back, but does not answer yet.
    Received AwaitClient()
    {
        Received request = ReceiveSkippingKeepAlives();
        if (request.type != k_Connect)
            throw std::runtime_error("The first message is not a request to connect");
        Dial(ListenAddress(request), request.String(4, k_StringsOffset));
        return request;
    }

    void Welcome()
    {
        Tell(k_MasterInfo,
             Str("raw master") + Bytes<int64_t>(0) + Bytes<uint32_t>(0x401B00F0) + Str("Welcome")
                 + Bytes<uint32_t>(7) + std::string(16, 'M') + Bytes<uint32_t>(5)
                 + Bytes<int64_t>(0));
    }

    Received Accept()
    {
        Received request = AwaitClient();
        Welcome();
        return request;
    }

    void Tell(const std::string& type, const std::string& body = "")
    {
        Send(Frame(k_NullId, type, body));
    }

    static std::string ListenAddress(const Received& request)
    {
        return request.String(0, k_StringsOffset);
    }

private:
    static constexpr size_t k_StringsOffset = 16 + 4 + 8;
};

class Client : public Peer {
public:
    Client(int masterPort, const std::string& masterKey, std::string id)
        : id(std::move(id)),
          address(Listen(0, m_Keys)),
          key(m_Keys.publicKey)
    {
        Dial("tcp://127.0.0.1:" + std::to_string(masterPort), masterKey);
    }

    std::string Request() const
    {
        return id + Bytes<int32_t>(type) + Bytes(started) + Str(address) + Str(name) + Str(host)
            + Str("user") + Str(key);
    }

    void Tell(const std::string& messageType, const std::string& body = "")
    {
        Send(Frame(id, messageType, body));
    }

private:
    Keys m_Keys;

public:
    std::string id;
    std::string address;
    std::string key;
    std::string name = "raw client";
    std::string host = "host";
    int64_t started = 63'900'000'000'000;
    int type = 2;
};

/// Polls until `condition` holds. Returns false if it never does.
bool Eventually(const auto& condition)
{
    const auto deadline = std::chrono::steady_clock::now() + k_PatienceMs * 1ms;
    while (!condition()) {
        if (std::chrono::steady_clock::now() > deadline)
            return false;
        std::this_thread::sleep_for(2ms);
    }
    return true;
}

}
