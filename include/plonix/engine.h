#pragma once

#include <array>
#include <memory>
#include <optional>

#include <plonix/enginenames.h>
#include <plonix/plonixobject.h>
#include <plonix/stringhelpers.h>
#include <zelk/ipaddress.h>
#include <zelk/time.h>
#include <zelk/timeout.h>

namespace plonix {

using namespace zelk;

class Product;

/// The parent of every engine.
inline constexpr UID k_DefaultEngineID("429ae163-6a4d-4909-b713-bad258d9ab1d");

inline constexpr const char* o_MaxEngineHistoryItems = "MaxEngineHistoryItems";
inline constexpr unsigned int o_MaxEngineHistoryItemsDefault = 500;

/// The options that apply to one engine only, by product ID.
using ProductOptions = map<UID, OptionMap>;

/// The settings of a render node.
///
/// Getters fall back to the default engine, and setters do not store a value that equals the
/// default engine's. Each value is thread-safe; the owner serialises operations that read a value
/// and then write it, such as RemovePool.
class CommonEngine : public PlonixObject {
public:
    /// Has the null ID and the default engine as its parent.
    CommonEngine();

    bool Enabled() const;
    void SetEnabled(bool enabled);
    int Priority() const;
    void SetPriority(signed char priority);
    /// 0 means all cores.
    unsigned int UseCores() const;
    void SetUseCores(unsigned int cores);
    /// The cores for each unit of work: -1 leaves it to the job, 0 means all.
    int ForceCores() const;
    void SetForceCores(int cores);

    // In minutes; 0 disables sleeping or waking.
    unsigned int GetIdleSleepTime() const;
    void SetIdleSleepTime(unsigned int minutes);
    unsigned int GetMinSleepTime() const;
    void SetMinSleepTime(unsigned int minutes);

    String GetEventCommand(const String& event) const;
    void SetEventCommand(const String& event, const String& command);

    // Pools and products

    /// Highest priority first.
    vector<UID> GetAllPools() const;
    void SetPools(const vector<UID>& pools);
    /// Returns false if the pool is not listed.
    bool RemovePool(const UID& pool);

    bool CanWorkOnType(const UID& product) const;
    set<UID> DisabledProducts() const;
    void DisableProducts(const set<UID>& products);

    // The daily period in which fewer cores are available

    bool Restricted() const;
    void Restrict(bool restricted);
    /// 0 means no cores.
    unsigned int RestrictedCores() const;
    void RestrictCores(unsigned int cores);
    /// Bit 0 is Sunday, bit 6 Saturday.
    unsigned char RestrictedDays() const;
    void RestrictDays(unsigned char days);
    /// Returns false if no period is stored. The times of day are 1 ms past their minute, so that
    /// midnight differs from the zero time.
    bool RestrictedTimes(Time& start, Time& end) const;
    /// A zero time, or equal times, clear the period.
    void RestrictTimes(const Time& start, const Time& end);
    /// `now` is in UTC, the period in this machine's local time. Its first and last minute are not
    /// restricted.
    bool IsRestricted(const Time& now) const;

    // The default engine

    /// Gives `engine` the default engine's ID, removes its machine facts and merges it into the
    /// registered default engine.
    static void ApplyDefault(CommonEngine& engine);
    static CommonEngine GetDefault();

    /// True if the engine holds no setting of its own. Machine facts do not count.
    bool IsDefault() const;
    void SetToDefault();
    /// Removes the settings that equal the default engine's. Returns true if there were any.
    bool ConformDefaults();
    /// Copies the effective settings of `other`, but no machine facts.
    void CopyCommon(const CommonEngine& other);

    // Import and export

    /// Writes the effective settings, the machine facts and `options` without their secrets. Every
    /// result but the first in a process begins with a comma, so that they concatenate to a list.
    String ToJSON(const ProductOptions& options) const;
    /// Reads settings and product options from JSON or from an option string.
    void FromJSON(const String& text, ProductOptions& options);

    /// Writes the section "Engine" and, for each installed product, the options that differ from
    /// its defaults. The caller saves the file.
    void ToEngineINI(IniFile& file, const ProductOptions& options) const;
    /// Reads the sections after the file's current one.
    void FromEngineINI(IniFile& file, ProductOptions& options);
    /// Writes the engine's own settings to the file's current section.
    void SaveCommon(IniFile& file) const;
};

/// A render node: its settings and the facts that it reports about its machine.
class Engine : public CommonEngine {
public:
    enum StatusCode : int { k_Asleep = -1, k_Offline = 0, k_Online = 1 };

    /// A StatusCode.
    int Status() const;
    void SetStatus(StatusCode status);
    bool Online() const { return Status() == k_Online; }

    int Platform() const;
    void SetPlatform(int platform);
    String PlatformName() const;
    String OperatingSystem() const;
    void SetOperatingSystem(const String& description);
    String Hardware() const;
    void SetHardware(const String& description);
    unsigned int MaxCores() const;
    void SetMaxCores(unsigned int cores);
    /// In megabytes.
    unsigned int RAM() const;
    void SetRAM(unsigned int megabytes);
    /// "512 MB" or "1.50 GB".
    String Memory() const;

    unsigned int Version() const;
    void SetVersion(unsigned int version);
    Time ReleaseDate() const;
    void SetReleaseDate(const Time& date);
    Time StartTime() const;
    void SetStartTime(const Time& time);
    Time UpTime() const;

    String Hostname() const;
    void SetHostname(const String& name);
    /// The address of the engine's status service.
    IPPeer InfoPeer() const;
    void SetInfoPeer(const IPPeer& peer);
    /// Holds the name of the engine's host, which can take long to look up.
    IPPeer LastKnownIP() const;
    /// Returns the address of LastKnownIP, unless the name server does not tell it in time.
    std::optional<IPAddress> FindAddress(Timeout timeout) const;
    /// Empty if the address is unknown. A zero `separator` means none.
    String MACAddressString(char separator, bool upperCase) const;
    /// The ID under which the engine shares its log file.
    UID SharedHistoryLog() const;
    void SetSharedHistoryLog(const UID& share);

    /// Copies the machine facts from a newer record of the same engine.
    void UpdateInstance(const Engine& newer);

    // Dispatching

    /// Every engine is in the null pool and in the pool that has its own ID.
    bool CanWorkOnPool(const UID& pool) const;
    /// Returns -1, 0 or 1. The engine's own pool is greatest, unlisted pools are least, and listed
    /// pools compare by their position.
    int ComparePools(const UID& a, const UID& b) const;
    /// The cores that the engine offers at `now`; 0 if it is disabled or not online.
    unsigned int UseCPUsAtTime(const Time& now) const;

    /// The IDs of the GPU devices that no unit of work uses.
    vector<String> ReadyGPUs() const;
    void ConsumeGPUs(const vector<String>& devices);
    /// `devices` is a list as StringsToString writes it.
    void ReleaseGPUs(const String& devices);

    // Wake-on-LAN

    using WakePacket = std::array<unsigned char, 102>;

    /// Holds zeros in place of the MAC address if that is unknown.
    WakePacket MagicPacket() const;
    /// False if neither the MAC address nor PLONIX_WAKE_COMMAND is known.
    bool CanBeWoken() const;
    /// Broadcasts the packet or, if PLONIX_WAKE_COMMAND is set, starts that command without waiting
    /// for it. Failures are only logged.
    void SendMagicPacket() const;

    // Description

    /// Describes an engine's values as the parameters of a product, for display and editing. Call
    /// it only after application startup, which installs the get handlers that it names.
    static std::shared_ptr<const Product> TypeInfo();
    /// The names of all settings and machine facts, sorted case-insensitively.
    static vector<String> CommonParameterNames();
};

struct EngineHistoryElement {
    Time time;
    UID id; // the job or unit of work concerned; may be null
    String text;
};

/// An engine's recent events, oldest first. Not thread-safe.
class EngineHistory : public deque<EngineHistoryElement> {
public:
    /// Drops the oldest elements so that at most `maximum` remain. The new one is always kept.
    void Push(EngineHistoryElement element, uint64 maximum);
};

}
