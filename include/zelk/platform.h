#pragma once

#include <memory>

#include <zelk/exception.h>
#include <zelk/path.h>
#include <zelk/timeout.h>
#include <zelk/uid.h>

namespace zelk {

/// The facts and services of the machine.
class Platform {
public:
    /// 0 Windows, 1 Linux, 2 Mac.
    static constexpr int k_LocalPlatform = 1;
    static String Name(int platform);

    // The environment. Each thread has its own, which its children get. What the main thread sets
    // is seen by threads that begin later. Names match without regard to case, the exact spelling
    // first.

    static String GetEnv(const String& name);
    /// Without `replace` a value that isn't empty stays, and the result is false.
    static bool SetEnv(const String& name, const String& value, bool replace = true);
    /// Takes back what this thread set: a value that the process has shows again.
    static bool UnsetEnv(const String& name);

    /// Names that differ only in case may stand side by side.
    using EnvVariables = std::multimap<String, String, String::ciless>;
    /// All variables of the calling thread.
    static EnvVariables GetLiveEnv();

    class Environment;
    class ProcessEnvBlock;
    class TempEnvMap;

    // Names and descriptions

    /// The host name up to its first dot, in ASCII.
    static const String& GetComputerName();
    static const String& GetLocalHostname();
    static String GetCurrentUserName();
    static String GetUserAtMachine();
    static const String& GetOSInformation();
    static const String& GetHardwareInformation();
    static const String& GetMemoryInformation();

    // Processor, memory and disk

    static unsigned int GetCPUCount();
    /// In percent since the call before; 0 at first.
    static unsigned char GetCPUUsage();

    /// In megabytes.
    struct MemInfo {
        unsigned int totalPhysical = 0;
        unsigned int totalVirtual = 0;
        unsigned int availPhysical = 0;
        unsigned int availVirtual = 0;
    };
    static void GetMemoryInfo(MemInfo& info);
    static unsigned int GetTotalPhysicalMemory();
    static unsigned int GetTotalVirtualMemory();
    static unsigned int GetAvailPhysicalMemory();
    static unsigned int GetAvailVirtualMemory();
    static unsigned int GetMemoryPageSize();
    /// In megabytes, for this user; -1 when it can't be had.
    static int GetFreeDiskSpace(const Path& path);

    // Who this machine is

    /// The same for all programs of the machine, and after every start.
    static const UID& GetUniqueSystemID();
    /// Writes up to 8 bytes; returns how many, 0 without a network adapter.
    static unsigned int GetMACAdress(unsigned char* address);
    /// Fills the 102 bytes that wake this machine over the network.
    static unsigned char* GetMagicPacket(unsigned char* packet);

    // Numbers and time

    static short ToNet(short value);
    static int ToNet(int value);
    static short ToHost(short value) { return ToNet(value); }
    static int ToHost(int value) { return ToNet(value); }

    static void RandSeed(unsigned int seed);
    static void RandSeed();
    /// From 0 to 1, both included.
    static float Rand();
    /// Hardly ever `max` itself.
    static int Rand(int min, int max);
    static int Rand(int max) { return Rand(0, max); }
    /// True in so many of a hundred calls.
    static bool Randomly(float percent);

    static void Sleep(Timeout timeout);
    static void Yield();

    // Files and the machine itself

    static Path GetCurrentDir();
    /// Returns the folder before. Throws a FileException, logged at `level`.
    static Path SetCurrentDir(const Path& folder, LogLevel level = LogLevel::Error);
    static void Permissions(const Path& path, int mode);

    static bool InstallFont(const Path& font);
    static bool UninstallFont(const Path& font);

    // These start the installation's scripts and don't wait.
    static void StandBy();
    static void Reboot();
    static void ShutDown();
};

/// A copy of the calling thread's environment, as a new process takes it.
class Platform::ProcessEnvBlock {
public:
    ProcessEnvBlock();
    explicit ProcessEnvBlock(const Environment& environment);
    ProcessEnvBlock(const ProcessEnvBlock&) = delete;
    ProcessEnvBlock& operator=(const ProcessEnvBlock&) = delete;

    /// "NAME=value" texts with a null behind the last one. Valid as long as the block.
    char* const* Data() const { return m_Pointers.data(); }

private:
    vector<String> m_Texts;
    vector<char*> m_Pointers;
};

/// Sets environment variables for a while. The destructor puts the values before back into the
/// environment of the thread that set them, whatever thread runs it.
class Platform::TempEnvMap {
public:
    /// A variable's name, as it was spelled, and the value that it had.
    using Pair = std::pair<String, String>;

    TempEnvMap() = default;
    TempEnvMap(TempEnvMap&& other) noexcept = default;
    TempEnvMap& operator=(TempEnvMap&& other) noexcept
    {
        m_Changes.swap(other.m_Changes);
        return *this;
    }
    ~TempEnvMap();

    /// An empty value removes the variable.
    void Set(const String& name, const String& value);
    /// Hands over what would be put back; the map is then empty.
    vector<Pair> Take();

private:
    struct Change {
        std::shared_ptr<Environment> environment;
        Pair before;
    };

    vector<Change> m_Changes;
};

/// A packed version number as text: "Plonix 2027".
String VER_STRING(unsigned int version);

}
