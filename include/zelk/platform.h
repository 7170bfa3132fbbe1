#pragma once

#include <memory>

#include <zelk/exception.h>
#include <zelk/path.h>
#include <zelk/timeout.h>
#include <zelk/uid.h>

namespace zelk {

/// Information about this machine, and OS services that have no class of their own.
///
/// All functions are thread-safe.
class Platform {
public:
    /// 0 Windows, 1 Linux, 2 Mac.
    static constexpr int k_LocalPlatform = 1;
    static String Name(int platform);

    // Environment variables. Each thread has its own set, copied from the main thread's on first
    // use and inherited by the child processes that it starts. Lookup is case-insensitive and
    // prefers an exact match.

    static String GetEnv(const String& name);
    /// If `replace` is false and the variable has a non-empty value, keeps it and returns false.
    static bool SetEnv(const String& name, const String& value, bool replace = true);
    /// Removes this thread's value. An inherited value becomes visible again.
    static bool UnsetEnv(const String& name);

    /// A multimap, because names may differ only in case.
    using EnvVariables = std::multimap<String, String, String::ciless>;
    /// Returns all variables of the calling thread.
    static EnvVariables GetLiveEnv();

    class Environment;
    class ProcessEnvBlock;
    class TempEnvMap;

    // Names and descriptions

    /// Returns the host name up to its first dot, with non-ASCII bytes in hexadecimal.
    static const String& GetComputerName();
    static const String& GetLocalHostname();
    static String GetCurrentUserName();
    static String GetUserAtMachine();
    static const String& GetOSInformation();
    static const String& GetHardwareInformation();
    static const String& GetMemoryInformation();

    // Processor, memory and disk

    static unsigned int GetCPUCount();
    /// Returns the CPU load in percent since the previous call; the first call returns 0.
    static unsigned char GetCPUUsage();

    /// All sizes are in megabytes.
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
    /// Returns the megabytes available to this user, or -1 on failure.
    static int GetFreeDiskSpace(const Path& path);

    // Machine identity

    /// Returns an ID that all programs on this machine share and that survives restarts.
    static const UID& GetUniqueSystemID();
    /// Writes up to 8 bytes and returns their number, which is 0 without a network adapter.
    static unsigned int GetMACAdress(unsigned char* address);
    /// Writes this machine's 102-byte Wake-on-LAN packet and returns `packet`.
    static unsigned char* GetMagicPacket(unsigned char* packet);

    // Byte order, random numbers and sleeping

    static short ToNet(short value);
    static int ToNet(int value);
    static short ToHost(short value) { return ToNet(value); }
    static int ToHost(int value) { return ToNet(value); }

    static void RandSeed(unsigned int seed);
    static void RandSeed();
    /// Returns a number from 0 to 1 inclusive.
    static float Rand();
    /// Returns a number from `min` to `max`. `max` itself is possible, but extremely unlikely.
    static int Rand(int min, int max);
    static int Rand(int max) { return Rand(0, max); }
    /// Returns true with the given probability.
    static bool Randomly(float percent);

    static void Sleep(Timeout timeout);
    static void Yield();

    // Files, fonts and power

    static Path GetCurrentDir();
    /// Returns the previous directory. Throws a FileException, which is logged at `level`.
    static Path SetCurrentDir(const Path& folder, LogLevel level = LogLevel::Error);
    static void Permissions(const Path& path, int mode);

    [[nodiscard]] static bool InstallFont(const Path& font);
    [[nodiscard]] static bool UninstallFont(const Path& font);

    // These run the corresponding script in "Utilities", and wait up to ten seconds for it. They
    // return false if it has failed.
    static bool StandBy();
    static bool Reboot();
    static bool ShutDown();
};

/// A snapshot of an environment, by default the calling thread's, in the form that `execve` takes.
/// Immutable and therefore thread-safe.
class Platform::ProcessEnvBlock {
public:
    ProcessEnvBlock();
    explicit ProcessEnvBlock(const Environment& environment);
    ProcessEnvBlock(const ProcessEnvBlock&) = delete;
    ProcessEnvBlock& operator=(const ProcessEnvBlock&) = delete;

    /// Returns a null-terminated array of "NAME=value" strings, which this object owns.
    char* const* Data() const { return m_Pointers.data(); }

private:
    vector<String> m_Texts;
    vector<char*> m_Pointers;
};

/// Sets environment variables temporarily. The destructor restores the previous values in the
/// environment of the thread that set them, even if it runs on another thread.
///
/// Not thread-safe.
class Platform::TempEnvMap {
public:
    /// A variable's name, in its original spelling, and its previous value.
    using Pair = std::pair<String, String>;

    [[nodiscard]] TempEnvMap() = default;
    TempEnvMap(TempEnvMap&& other) noexcept = default;
    TempEnvMap& operator=(TempEnvMap&& other) noexcept
    {
        m_Changes.swap(other.m_Changes);
        return *this;
    }
    ~TempEnvMap();

    /// An empty value removes the variable.
    void Set(const String& name, const String& value);
    /// Returns the saved values and clears them, so that the destructor restores nothing.
    vector<Pair> Take();

private:
    struct Change {
        std::shared_ptr<Environment> environment;
        Pair before;
    };

    vector<Change> m_Changes;
};

/// Formats a packed version number, for example as "Plonix 2027".
String VER_STRING(unsigned int version);

}
