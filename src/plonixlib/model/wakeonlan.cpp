#include <plonix/wakeonlan.h>

#include <algorithm>
#include <optional>

#include <plonix/engine.h>
#include <zelk/calltrace.h>
#include <zelk/commandstring.h>
#include <zelk/log.h>
#include <zelk/platform.h>
#include <zelk/process.h>
#include <zelk/socket.h>

namespace plonix {

namespace {

// Addresses and masks in this file are in host byte order.
using LastAddress = std::optional<unsigned int>;

constexpr unsigned short k_DefaultWakePort = 9;
constexpr int k_WakePasses = 5;
constexpr unsigned int k_LimitedBroadcast = 0xFFFFFFFF;

struct NetworkClass {
    const char* name;
    unsigned int mask;
};

constexpr NetworkClass k_NetworkClasses[] = {
    {"C", 0xFFFFFF00}, {"B", 0xFFFF0000}, {"A", 0xFF000000}};

LastAddress LastAddressOf(const Engine& engine)
{
    const auto address = engine.FindAddress(std::chrono::seconds(1));
    return address ? LastAddress(address->Address(/*hostOrder=*/true)) : std::nullopt;
}

String ToDotted(unsigned int address)
{
    return IPAddress(address, /*hostToNetwork=*/true).AddressAsString();
}

/// Accepts the letter of a network class or a dotted mask.
unsigned int ParseNetworkMask(const String& text)
{
    for (const NetworkClass& networkClass : k_NetworkClasses) {
        if (text %= networkClass.name)
            return networkClass.mask;
    }
    return IPAddress(text).Address(/*hostOrder=*/true);
}

/// Turns a site's wake command into the arguments for one engine.
///
/// An engine chooses its own name, so values are inserted after the command has been split and are
/// never scanned for further references.
class WakeCommand {
public:
    explicit WakeCommand(const Engine& engine)
        : m_Address(LastAddressOf(engine)),
          m_BroadcastPrefix(m_Address ? "Broadcast:" : "Broadcast"),
          m_Values{{"Engine", engine.Name()},
                   {"Name", engine.Name()},
                   {"ID", engine.ID().ToString()},
                   {"MACAddress", engine.MACAddressString('-', /*upperCase=*/false)},
                   {"MACAddress:", engine.MACAddressString(0, /*upperCase=*/false)},
                   {"MACAddress:-", engine.MACAddressString('-', /*upperCase=*/false)},
                   {"MACAddress:.", engine.MACAddressString('.', /*upperCase=*/false)},
                   {"IP", m_Address ? ToDotted(*m_Address) : engine.Name()},
                   {"Broadcast", ToDotted(k_LimitedBroadcast)}}
    {
    }

    vector<String> Arguments(String command) const
    {
        command.Replace("$(Engine.", "$(", /*exact=*/false);
        const int unclosed =
            command.FindNoCase("$(" + m_BroadcastPrefix, command.ReverseFind(')') + 1);
        if (unclosed >= 0)
            command.Erase(unclosed);

        vector<String> arguments = SplitCommand(command);
        for (String& argument : arguments)
            argument = Substitute(argument);
        return arguments;
    }

private:
    String Substitute(const String& argument) const
    {
        String result;
        int copied = 0;
        for (int open = argument.Find("$("); open >= 0; open = argument.Find("$(", open + 2)) {
            const int close = argument.Find(')', open);
            if (open < copied || close < 0)
                continue;
            if (const auto value = ValueOf(argument.Mid(open + 2, close - open - 2))) {
                result += argument.Mid(copied, open - copied) + *value;
                copied = close + 1;
            }
        }
        return result + argument.Mid(copied);
    }

    std::optional<String> ValueOf(const String& name) const
    {
        if (const auto found = m_Values.find(name); found != m_Values.end())
            return found->second;
        if (name.FindNoCase(m_BroadcastPrefix) != 0)
            return std::nullopt;
        return ToDotted(m_Address ? *m_Address | ~ParseNetworkMask(name.RightFirst(":"))
                                  : k_LimitedBroadcast);
    }

    LastAddress m_Address;
    String m_BroadcastPrefix;
    OptionMap m_Values;
};

/// A site's replacement for the wake packets; empty if there is none.
String ConfiguredWakeCommand()
{
    return zelk::Platform::GetEnv("PLONIX_WAKE_COMMAND");
}

bool RunWakeCommand(const Engine& engine, const String& command)
{
    try {
        Process(Process::k_ShowWindow).Start(WakeCommand(engine).Arguments(command));
        return true;
    } catch (const Exception&) {
        return false; // already logged
    }
}

bool SendWakePacket(const Engine& engine, const IPPeer& target)
{
    try {
        const Engine::WakePacket packet = engine.MagicPacket();
        UDPSocket socket(target);
        socket.Write(packet.data(), packet.size());
        LogDebug(engine.Name() + " Sent magic packet "
                 + engine.MACAddressString('-', /*upperCase=*/false) + " to " + socket.GetName()
                 + " (" + socket.Peer().PeerAsString() + ")  from "
                 + socket.LocalPeer().PeerAsString() + " (" + socket.LocalPeer().AddressAsString()
                 + ")");
        return true;
    } catch (const Exception&) {
        return false; // already logged; the other networks may still be reachable
    }
}

/// Returns true if at least one packet was sent.
bool BroadcastWakePackets(const Engine& engine)
{
    const auto configured =
        static_cast<unsigned short>(Platform::GetEnv("PLONIX_WAKE_PORT").Uint());
    const unsigned short port = configured ? configured : k_DefaultWakePort;

    vector<unsigned int> targets = {k_LimitedBroadcast};
    if (const LastAddress address = LastAddressOf(engine)) {
        for (const NetworkClass& networkClass : k_NetworkClasses)
            targets.push_back(*address | ~networkClass.mask);
    }

    bool sent = false;
    for (int pass = 0; pass < k_WakePasses; ++pass) {
        for (const unsigned int target : targets)
            sent |= SendWakePacket(engine, IPPeer(target, port, /*hostToNetwork=*/true));
    }
    return sent;
}

}

Engine::WakePacket Engine::MagicPacket() const
{
    constexpr size_t k_MACBytes = 6;

    WakePacket packet{};
    std::fill_n(packet.begin(), k_MACBytes, 0xFF);

    const String digits = MACAddressString(0, /*upperCase=*/false);
    if (digits.Empty() || digits.ContainsOneNotOf("0123456789abcdef"))
        return packet;
    for (size_t i = k_MACBytes; i < packet.size(); ++i)
        packet[i] = digits.Mid(i % k_MACBytes * 2, 2).Uint(16);
    return packet;
}

bool Engine::CanBeWoken() const
{
    return !MACAddressString(0, /*upperCase=*/false).Empty() || !ConfiguredWakeCommand().Empty();
}

void Engine::SendMagicPacket() const
{
    std::ignore = TryToWake(*this);
}

bool TryToWake(const Engine& engine)
{
    _CallEntry here;

    LogStatus("Trying to wake up Engine " + engine.Name());
    const String command = ConfiguredWakeCommand();
    return command.Empty() ? BroadcastWakePackets(engine) : RunWakeCommand(engine, command);
}

}
