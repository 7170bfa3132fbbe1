#pragma once

#include <memory>

#include <plonix/clock.h>
#include <plonix/paths.h>

namespace zelk {
class CommandLine;
class IniFile;
}

namespace plonix {

/// As a master address: search by broadcast. As an interface or a port: any.
inline constexpr const char* k_AnyAddress = "*";
inline constexpr unsigned short k_DefaultMasterPort = 6870;

/// The addresses that one source of settings gives. Empty and zero mean not set.
struct AddressSettings {
    static AddressSettings FromCommandLine(const CommandLine& commandLine);
    /// Reads "Connection.ini" from the alternative directories, if it exists.
    static AddressSettings FromConnectionIni();

    Paths masters;
    unsigned short masterPort = 0;
    String clientInterface;
    unsigned short clientPort = 0;
};

/// Where the master is and where this program listens. The command line takes precedence over the
/// program's options, and those over "Connection.ini".
struct ConnectionSettings {
    /// Also reads the environment.
    static ConnectionSettings FromCommandLine(const CommandLine& commandLine);

    /// In the order in which they are tried.
    Paths MasterAddresses(IniFile& options) const;
    unsigned short MasterPort(IniFile& options) const;
    /// An address or a host name, also if the setting is the name of a network interface.
    String ClientInterface(IniFile& options) const;
    /// Zero if none is configured.
    unsigned short ClientPort(IniFile& options) const;

    AddressSettings commandLine;
    AddressSettings connectionIni;
    bool searchByDefault = true;
    bool deferSends = true;
    bool logMessages = false;
    String nameSuffix;
    Duration keepAlive = std::chrono::seconds(15);
    Duration lostClient = std::chrono::seconds(60);
    /// A client counts as lost when this many messages wait for it, unless it is a worker or a mirror.
    size_t maxBacklog = 2'000'000;
};

// The process's settings. Thread-safe.

std::shared_ptr<const ConnectionSettings> CurrentSettings();
void SetCurrentSettings(ConnectionSettings settings);
/// Reads "Connection.ini" again and returns the updated settings.
std::shared_ptr<const ConnectionSettings> LoadConnectionINI();

/// A master address, "[scheme://]host[:port]", in its parts.
struct MasterAddress {
    MasterAddress(const Path& address, unsigned short defaultPort);

    String scheme = "tcp";
    String host;
    String port;
};

}
