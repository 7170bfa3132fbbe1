#include "messenger/transport/settings.h"

#include <plonix/appqueries.h>
#include <plonix/communicationoptions.h>
#include <zelk/commandline.h>
#include <zelk/format.h>
#include <zelk/guarded.h>
#include <zelk/log.h>
#include <zelk/networkinterface.h>
#include <zelk/optionsfile.h>
#include <zelk/platform.h>
#include <zelk/process.h>

namespace plonix {
namespace {

using SharedSettings = std::shared_ptr<const ConnectionSettings>;

Guarded<SharedSettings>& SettingsHolder()
{
    static auto& holder = *new Guarded<SharedSettings>(std::make_shared<ConnectionSettings>());
    return holder;
}

unsigned short ToPort(const String& text)
{
    return static_cast<unsigned short>(text.Uint());
}

unsigned short PortAfter(const String& text, std::string_view separators = ":")
{
    const int position = text.FindOneOf(separators);
    return position < 0 ? 0 : ToPort(text.Mid(position + 1));
}

/// Returns 0 unless all addresses have the same port.
unsigned short CommonPort(const Paths& addresses)
{
    set<unsigned short> ports;
    for (const Path& address : addresses)
        ports.insert(ToPort(MasterAddress(address, /*defaultPort=*/0).port));
    return ports.size() == 1 ? *ports.begin() : 0;
}

String CommunicationOption(IniFile& options, const char* key)
{
    return options.GetValue(o_Communication, key, String::Null);
}

bool ReadFlag(const CommandLine& commandLine, const char* name, const char* variable)
{
    return commandLine.HasSwitch(name) || Platform::GetEnv(variable).Bool();
}

float ReadSeconds(const CommandLine& commandLine, const char* name, const char* variable,
                  float minimum, float standard)
{
    if (commandLine.HasSwitch(name))
        return std::max(minimum, commandLine.GetAllArguments(name).Float32());
    const String value = Platform::GetEnv(variable);
    return value.Empty() ? standard : std::max(minimum, value.Float32());
}

/// A setting as one source gives it, and the log line that says so.
template <class T>
struct SettingSource {
    T value;
    const char* logPrefix;
};

unsigned short FirstPort(std::initializer_list<SettingSource<unsigned short>> sources,
                         unsigned short standard)
{
    for (const auto& [port, logPrefix] : sources) {
        if (port != 0) {
            LogDebug(SFormat("%s%u", logPrefix, port));
            return port;
        }
    }
    return standard;
}

}

AddressSettings AddressSettings::FromCommandLine(const CommandLine& commandLine)
{
    AddressSettings settings;
    for (int i = 0; i < commandLine.GetArgumentCount("Master"); ++i)
        settings.masters.emplace_back(commandLine.GetArgument("Master", i));
    if (!settings.masters.empty())
        LogInfo("Command line override Master: " + settings.masters.to_string(' '));

    if (const String port = commandLine.GetAllArguments("MasterPort"); !port.Empty()) {
        settings.masterPort = ToPort(port);
        LogInfo("Command line override Master Port: " + port);
    }
    if (const String address = commandLine.GetAllArguments("ClientInterface"); !address.Empty()) {
        constexpr std::string_view k_Separators = ": |/;";
        settings.clientInterface = address.LeftFirstOneOf(k_Separators);
        settings.clientPort = PortAfter(address, k_Separators);
        LogInfo("Command line override Client Interface: " + settings.clientInterface);
    }
    if (const String port = commandLine.GetAllArguments("ClientPort"); !port.Empty()) {
        settings.clientPort = ToPort(port);
        LogInfo(SFormat("Command line override Client Port: %u", settings.clientPort));
    }
    return settings;
}

AddressSettings AddressSettings::FromConnectionIni()
{
    IniFile file;
    try {
        file.ExceptionLevel(LogLevel::Debug);
        file.Load("Connection.ini", /*altFolders=*/true);
    } catch (const Exception& e) {
        LogDebug("Did not load Connection.ini: " + e.Message());
        return {};
    }

    const auto peer = [&](const char* section) {
        return file.GetValue(section, "Peer", String::Null);
    };
    const auto port = [&](const char* section) {
        const unsigned short stated = ToPort(file.GetValue(section, "Port", String::Null));
        return stated != 0 ? stated : PortAfter(peer(section));
    };
    AddressSettings settings{{}, port("Master"), peer("Local").LeftFirst(":"), port("Local")};
    settings.masters.from_string(peer("Master"), ' ');
    LogDebug("Loaded connection info from " + file.Filename());
    return settings;
}

ConnectionSettings ConnectionSettings::FromCommandLine(const CommandLine& commandLine)
{
    ConnectionSettings settings;
    settings.commandLine = AddressSettings::FromCommandLine(commandLine);
    settings.searchByDefault =
        !ReadFlag(commandLine, "NoDefaultMaster", "PLONIX_NO_DEFAULT_MASTER");
    settings.deferSends = !ReadFlag(commandLine, "NoDeferredSend", "PLONIX_NO_DEFERRED_SEND");
    settings.logMessages = commandLine.HasSwitch("LogMessages");
    if (commandLine.HasSwitch("LogWithPID"))
        settings.nameSuffix = SFormat(" - %lu", Process::CurrentProcessID());

    const float keepAlive = ReadSeconds(commandLine, "KeepAlive", "PLONIX_KEEP_ALIVE", 5, 15);
    const float lostClient = ReadSeconds(commandLine, "LostClient", "PLONIX_LOST_CLIENT",
                                         k_MinLostClientTimeout.count(), 60);
    settings.keepAlive = FromSeconds(keepAlive);
    settings.lostClient = FromSeconds(lostClient);
    LogDebug(SFormat("KeepAlive: %g seconds  LostClient: %g seconds", keepAlive, lostClient));
    return settings;
}

Paths ConnectionSettings::MasterAddresses(IniFile& options) const
{
    if (!commandLine.masters.empty()) {
        LogDebug("Command line set master to: " + commandLine.masters.to_string(' '));
        return commandLine.masters;
    }

    Paths addresses;
    if (const String option = CommunicationOption(options, o_Master); !option.Empty()) {
        addresses.from_string(option, ' ');
        LogDebug("Options added master addresses: " + option);
    }
    if (const Paths& more = connectionIni.masters; !more.empty()) {
        addresses.insert(addresses.end(), more.begin(), more.end());
        LogDebug("Connection.ini added master addresses: " + more.to_string(' '));
    }
    if (searchByDefault)
        addresses.emplace_back(k_AnyAddress);
    return addresses;
}

unsigned short ConnectionSettings::MasterPort(IniFile& options) const
{
    const String port = CommunicationOption(options, o_MasterPort);
    const String master = CommunicationOption(options, o_Master);
    return FirstPort(
        {{commandLine.masterPort, "Command line set master port to: "},
         {ToPort(port), "MasterPort option set master port to: "},
         {CommonPort(commandLine.masters), "Command line addresses set master port to: "},
         {PortAfter(master), "Master Option set master port to: "},
         {connectionIni.masterPort, "Connection.ini set master port to: "}},
        k_DefaultMasterPort);
}

String ConnectionSettings::ClientInterface(IniFile& options) const
{
    const SettingSource<String> sources[] = {
        {commandLine.clientInterface, "Command line set client to: "},
        {CommunicationOption(options, o_ClientInterface).LeftFirst(":"), "Options set client to: "},
        {connectionIni.clientInterface, "Connection.ini set client to: "}};

    for (const auto& [name, logPrefix] : sources) {
        if (!name.Empty()) {
            LogDebug(logPrefix + name);
            // By its host name, the master may find any address of this machine.
            if ((name %= Platform::GetLocalHostname()) || (name %= Platform::GetComputerName()))
                return k_AnyAddress;
            const String address = GetInterfaceAddress(name);
            return address.Empty() ? name : address;
        }
    }
    return k_AnyAddress;
}

unsigned short ConnectionSettings::ClientPort(IniFile& options) const
{
    const String option = CommunicationOption(options, o_ClientInterface);
    return FirstPort({{commandLine.clientPort, "Command line set client port to: "},
                      {PortAfter(option), "Options set client port to: "},
                      {connectionIni.clientPort, "Connection.ini set client port to: "}},
                     0);
}

SharedSettings CurrentSettings()
{
    return SettingsHolder().Copy();
}

void SetCurrentSettings(ConnectionSettings settings)
{
    SettingsHolder().Exchange(std::make_shared<ConnectionSettings>(std::move(settings)));
}

SharedSettings LoadConnectionINI()
{
    const auto settings = std::make_shared<ConnectionSettings>(*CurrentSettings());
    settings->connectionIni = AddressSettings::FromConnectionIni();
    SettingsHolder().Exchange(settings);
    return settings;
}

Duration CommunicationTime(const char* key, float standard)
{
    return FromSeconds(AppQueries::GetOptions().GetValue(o_Communication, key, standard));
}

MasterAddress::MasterAddress(const Path& address, unsigned short defaultPort)
    : host(address.Dequote()),
      port(SFormat("%u", defaultPort))
{
    if (host.Contains("://")) {
        scheme = host.LeftFirst("://");
        host = host.RightFirst("://");
    }
    if (host.Contains(":")) {
        port = host.RightLast(":");
        host = host.LeftLast(":");
    }
}

}
