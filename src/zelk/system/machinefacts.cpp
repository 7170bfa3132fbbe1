#include <hwloc.h>
#include <sys/statvfs.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <memory>
#include <mutex>
#include <numeric>
#include <thread>

#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/platform.h>

#include "system/systemfile.h"

namespace zelk {
namespace {

struct Processors {
    int sockets = 1;
    int cores = 1;
    int threads = 1;
    String model;
};

/// hwloc returns 0 for an unknown type and -1 for a type that exists at several depths.
int CountObjects(hwloc_topology_t topology, hwloc_obj_type_t type)
{
    return std::max(1, hwloc_get_nbobjs_by_type(topology, type));
}

String FindProcessorModel(hwloc_topology_t topology)
{
    for (const hwloc_obj_type_t type : {HWLOC_OBJ_PACKAGE, HWLOC_OBJ_MACHINE}) {
        const hwloc_obj_t object = hwloc_get_obj_by_type(topology, type, 0);
        if (const char* model = object ? hwloc_obj_get_info_by_name(object, "CPUModel") : nullptr)
            return String(model).Trim();
    }
    return String();
}

Processors ReadProcessors()
{
    _CallEntry here;

    hwloc_topology_t topology;
    if (hwloc_topology_init(&topology) == 0) {
        const std::unique_ptr<hwloc_topology, decltype(&hwloc_topology_destroy)> owner(
            topology, hwloc_topology_destroy);
        if (hwloc_topology_load(topology) == 0)
            return {CountObjects(topology, HWLOC_OBJ_PACKAGE),
                    CountObjects(topology, HWLOC_OBJ_CORE), CountObjects(topology, HWLOC_OBJ_PU),
                    FindProcessorModel(topology)};
    }

    LogError("HWLOC failed on this machine: Relying on standard library for core count");
    const int threads = std::max(1U, std::thread::hardware_concurrency());
    return {1, threads, threads, "Error getting CPU model"};
}

const Processors& GetProcessors()
{
    static const Processors& processors = *new Processors(ReadProcessors());
    return processors;
}

String DescribeProcessors(const Processors& machine)
{
    String text =
        SFormat("%d socket%s %d core%s ", machine.sockets, machine.sockets == 1 ? "" : "s",
                machine.cores, machine.cores == 1 ? "" : "s");
    if (machine.threads != machine.cores)
        text += SFormat("(%d threads) ", machine.threads);
    return text + machine.model;
}

String DescribeOS()
{
    String release = ReadSystemFile("/etc/os-release");
    if (release.Empty())
        release = ReadSystemFile("/usr/lib/os-release");
    String name = FindSystemField(release, "PRETTY_NAME=").Trim("\"'");
    if (name.Empty())
        name = "Unknown Linux";

    utsname kernel;
    return uname(&kernel) == 0 ? name + " (build " + kernel.release + ")" : name;
}

String DescribeMemory(unsigned int megabytes)
{
    if (megabytes == 0)
        return "Unable to determine installed RAM";
    if (megabytes <= 1024)
        return SFormat("%u MB Installed RAM", megabytes);
    return SFormat("%u.%02u GB Installed RAM", megabytes / 1024, megabytes % 1024 * 100 / 1024);
}

/// CPU time since boot, in clock ticks.
struct ProcessorTime {
    int64 idle = 0;
    int64 total = 0;
};

ProcessorTime ReadProcessorTime()
{
    // user, nice, system, idle, iowait, irq, softirq, steal
    long long times[8]{};
    std::sscanf(ReadSystemFile("/proc/stat").c_str(), "cpu %lld %lld %lld %lld %lld %lld %lld %lld",
                &times[0], &times[1], &times[2], &times[3], &times[4], &times[5], &times[6],
                &times[7]);
    return {times[3] + times[4], std::accumulate(std::begin(times), std::end(times), 0LL)};
}

/// Measures the CPU load between consecutive calls, from any thread. Thread-safe.
class ProcessorUsage {
public:
    unsigned char Read()
    {
        std::lock_guard hold(m_Lock);
        const ProcessorTime now = ReadProcessorTime();
        const int64 passed = now.total - m_Before.total;
        if (m_Before.total != 0 && passed > 0) {
            const double idle = static_cast<double>(now.idle - m_Before.idle) / passed;
            m_Percent = static_cast<int>(std::clamp(1 - idle, 0.0, 1.0) * 100 + 0.5);
        }
        m_Before = now;
        return m_Percent;
    }

private:
    std::mutex m_Lock;
    ProcessorTime m_Before;
    unsigned char m_Percent = 0;
};

Platform::MemInfo ReadMemInfo()
{
    Platform::MemInfo info;
    Platform::GetMemoryInfo(info);
    return info;
}

}

const String& Platform::GetOSInformation()
{
    static const String& text = *new String(DescribeOS());
    return text;
}

const String& Platform::GetHardwareInformation()
{
    static const String& text = *new String(DescribeProcessors(GetProcessors()));
    return text;
}

const String& Platform::GetMemoryInformation()
{
    static const String& text = *new String(DescribeMemory(GetTotalPhysicalMemory()));
    return text;
}

unsigned int Platform::GetCPUCount()
{
    return GetProcessors().threads;
}

unsigned char Platform::GetCPUUsage()
{
    static ProcessorUsage& usage = *new ProcessorUsage;
    return usage.Read();
}

void Platform::GetMemoryInfo(MemInfo& info)
{
    const String text = ReadSystemFile("/proc/meminfo");
    if (text.Empty()) {
        const int error = errno;
        LogWarning(SFormat("GlobalMemoryStatusEx failed: %d ", error)
                   + Exception::TranslateOSError(error).Trim());
        return;
    }
    const auto megabytes = [&](const char* name) {
        return static_cast<unsigned int>(FindSystemField(text, name).Uint64() / 1024);
    };
    info.totalPhysical = megabytes("MemTotal:");
    info.totalVirtual = info.totalPhysical + megabytes("SwapTotal:");
    info.availPhysical = megabytes("MemAvailable:");
    info.availVirtual = info.availPhysical + megabytes("SwapFree:");
}

unsigned int Platform::GetTotalPhysicalMemory()
{
    return ReadMemInfo().totalPhysical;
}

unsigned int Platform::GetTotalVirtualMemory()
{
    return ReadMemInfo().totalVirtual;
}

unsigned int Platform::GetAvailPhysicalMemory()
{
    return ReadMemInfo().availPhysical;
}

unsigned int Platform::GetAvailVirtualMemory()
{
    return ReadMemInfo().availVirtual;
}

unsigned int Platform::GetMemoryPageSize()
{
    return sysconf(_SC_PAGESIZE);
}

int Platform::GetFreeDiskSpace(const Path& path)
{
    _CallEntry here;

    const Path full = path.MakeAbsolute();
    struct statvfs disk;
    if (statvfs(full.SystemName().c_str(), &disk) != 0) {
        const int error = errno;
        LogWarning(Exception::TranslateOSError(error).Trim() + " getting free space on: " + full);
        return -1;
    }
    const uint64 megabytes = (static_cast<uint64>(disk.f_bavail) * disk.f_frsize) >> 20;
    return static_cast<int>(std::min<uint64>(megabytes, INT_MAX));
}

}
