#include <plonix/engine.h>

#include <algorithm>

#include <plonix/enginevalues.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/platform.h>

namespace plonix {

namespace {

constexpr uint64 k_MaxGPUCount = 1024;

/// Accepts a count ("4"), a list ("0,2,3") or a single device ("=2").
vector<String> ParseUseGPUs(const String& setting)
{
    if (setting.StartsWith("="))
        return StringToStrings(setting.Mid(1));
    if (setting.Contains(","))
        return StringToStrings(setting);

    const uint64 count = std::clamp<uint64>(setting.Uint64(), 1, k_MaxGPUCount);
    vector<String> devices;
    for (uint64 device = 0; device < count; ++device)
        devices.emplace_back(std::to_string(device));
    return devices;
}

/// Orders decimal device IDs by their value.
bool IsLowerGPU(const String& a, const String& b)
{
    return a.Length() != b.Length() ? a.Length() < b.Length() : a < b;
}

void SetEngineGPUs(Engine& engine, const vector<String>& devices)
{
    const String list = StringsToString(devices);
    engine.Set(p_ReadyGPUs, list);
    if (WouldLog(LogLevel::Debug))
        LogDebug("Engine '" + engine.Name() + "' available GPUs: " + list);
}

}

int Engine::Status() const
{
    return Get(p_Status).Int();
}

void Engine::SetStatus(StatusCode status)
{
    Set(p_Status, std::to_string(status));
}

int Engine::Platform() const
{
    return Get(p_Platform).Int();
}

void Engine::SetPlatform(int platform)
{
    Set(p_Platform, std::to_string(platform));
}

String Engine::PlatformName() const
{
    return zelk::Platform::Name(Platform());
}

String Engine::OperatingSystem() const
{
    return Get(p_OS);
}

void Engine::SetOperatingSystem(const String& description)
{
    Set(p_OS, description);
}

String Engine::Hardware() const
{
    return Get(p_Hardware);
}

void Engine::SetHardware(const String& description)
{
    Set(p_Hardware, description);
}

unsigned int Engine::MaxCores() const
{
    return Get(p_MaxCores).Uint();
}

void Engine::SetMaxCores(unsigned int cores)
{
    Set(p_MaxCores, std::to_string(cores));
}

unsigned int Engine::RAM() const
{
    return Get(p_RAM).Uint();
}

void Engine::SetRAM(unsigned int megabytes)
{
    Set(p_RAM, std::to_string(megabytes));
}

String Engine::Memory() const
{
    const unsigned int megabytes = RAM();
    if (megabytes < 1024)
        return SFormat("%u MB", megabytes);
    return SFormat("%u.%02u GB", megabytes / 1024, megabytes % 1024 * 100 / 1024);
}

unsigned int Engine::Version() const
{
    return Get(p_Version).Uint();
}

void Engine::SetVersion(unsigned int version)
{
    Set(p_Version, std::to_string(version));
}

Time Engine::ReleaseDate() const
{
    return Time(Get(p_ReleaseDate).Int64());
}

void Engine::SetReleaseDate(const Time& date)
{
    Set(p_ReleaseDate, std::to_string(date.TotalMilliseconds()));
}

Time Engine::StartTime() const
{
    return Time(Get(p_StartTime).Int64());
}

void Engine::SetStartTime(const Time& time)
{
    Set(p_StartTime, std::to_string(time.TotalMilliseconds()));
}

Time Engine::UpTime() const
{
    return Time::CurrentTime() - StartTime();
}

String Engine::Hostname() const
{
    return Get(p_Hostname);
}

void Engine::SetHostname(const String& name)
{
    Set(p_Hostname, name);
}

IPPeer Engine::InfoPeer() const
{
    return IPPeer(Get(p_InfoPeer));
}

void Engine::SetInfoPeer(const IPPeer& peer)
{
    Set(p_InfoPeer, peer.IsValidAddress() ? peer.PeerAsString() : String());
}

IPPeer Engine::LastKnownIP() const
{
    return IPPeer(Get(p_LastIP));
}

std::optional<IPAddress> Engine::FindAddress(Timeout timeout) const
{
    const IPPeer last = LastKnownIP();
    if (!last.IsValidAddress())
        return {};
    return IPAddress::OfPeer(last.HostName(), IPAddress::k_None,
                             std::chrono::steady_clock::now() + timeout.Duration());
}

String Engine::MACAddressString(char separator, bool upperCase) const
{
    constexpr int k_Digits = 12;

    const String digits = Get(p_MAC, /*inherit=*/false);
    if (digits.Length() < k_Digits)
        return String();

    String address;
    for (int i = 0; i < k_Digits; i += 2) {
        if (i > 0 && separator)
            address += separator;
        address += digits.Mid(i, 2);
    }
    return upperCase ? address.MakeUpper() : address.MakeLower();
}

UID Engine::SharedHistoryLog() const
{
    return UID(Get(p_HistoryLog), /*throwOnError=*/false);
}

void Engine::SetSharedHistoryLog(const UID& share)
{
    Set(p_HistoryLog, share.ToString());
}

void Engine::UpdateInstance(const Engine& newer)
{
    PlonixObject facts(/*generateID=*/false);
    for (const char* name : k_EngineFacts)
        facts.Set(name, newer.Get(name, /*inherit=*/false));
    Merge(facts);

    LogStatus("Engine " + Name() + " instance updated status to: "
              + Get(p_Status, /*inherit=*/false) + " directly from "
              + newer.Get(p_Status, /*inherit=*/false) + ", fully from " + newer.Get(p_Status));
}

bool Engine::CanWorkOnPool(const UID& pool) const
{
    return !pool || pool == ID() || Get(p_Pools).FindNoCase(pool.ToString()) >= 0;
}

int Engine::ComparePools(const UID& a, const UID& b) const
{
    if (a == b)
        return 0;
    if (a == ID())
        return 1;
    if (b == ID())
        return -1;

    const String pools = Get(p_Pools);
    const int positionA = pools.FindNoCase(a.ToString());
    const int positionB = pools.FindNoCase(b.ToString());
    return (positionA > positionB) - (positionA < positionB);
}

unsigned int Engine::UseCPUsAtTime(const Time& now) const
{
    if (!Enabled() || !Online())
        return 0;
    if (IsRestricted(now))
        return RestrictedCores();

    const unsigned int cores = UseCores();
    return cores > 0 ? cores : MaxCores();
}

vector<String> Engine::ReadyGPUs() const
{
    return Has(p_ReadyGPUs) ? StringToStrings(Get(p_ReadyGPUs)) : ParseUseGPUs(Get(p_UseGPUs));
}

void Engine::ConsumeGPUs(const vector<String>& devices)
{
    const set<String> busy(devices.begin(), devices.end());
    vector<String> ready = ReadyGPUs();
    std::erase_if(ready, [&](const String& device) { return busy.contains(device); });
    SetEngineGPUs(*this, ready);
}

void Engine::ReleaseGPUs(const String& devices)
{
    vector<String> ready = ReadyGPUs();
    std::ranges::move(StringToStrings(devices), std::back_inserter(ready));
    std::ranges::sort(ready, IsLowerGPU);
    ready.erase(std::unique(ready.begin(), ready.end()), ready.end());
    SetEngineGPUs(*this, ready);
}

vector<String> Engine::CommonParameterNames()
{
    return MergeSortedStrings(k_EngineSettings, k_EngineFacts);
}

void EngineHistory::Push(EngineHistoryElement element, uint64 maximum)
{
    while (!empty() && size() >= maximum)
        pop_front();
    push_back(std::move(element));
}

}
