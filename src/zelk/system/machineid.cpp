#include <fcntl.h>
#include <linux/ethtool.h>
#include <linux/sockios.h>
#include <net/if.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <filesystem>

#include <zelk/autohandle.h>
#include <zelk/calltrace.h>
#include <zelk/file.h>
#include <zelk/log.h>
#include <zelk/platform.h>

#include "files/replacement.h"

namespace zelk {
namespace {

/// Must never change, or every machine gets a new ID.
constexpr UID k_MachineMask("5e1f0c93-a7d2-4b68-9c35-e08b7146fa2d");

/// Returns the adapter's permanent address, or an empty one if it has none. The current address is
/// unsuitable because it may be shared or randomised.
vector<unsigned char> ReadHardwareAddress(const String& adapter)
{
    constexpr size_t k_MaxAddressSize = 32;
    alignas(ethtool_perm_addr) char memory[sizeof(ethtool_perm_addr) + k_MaxAddressSize]{};
    auto& answer = reinterpret_cast<ethtool_perm_addr&>(memory);
    answer.cmd = ETHTOOL_GPERMADDR;
    answer.size = k_MaxAddressSize;

    ifreq request{};
    std::strncpy(request.ifr_name, adapter.c_str(), sizeof request.ifr_name - 1);
    request.ifr_data = memory;
    const _AutoHandle socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    if (ioctl(socket.Get(), SIOCETHTOOL, &request) != 0)
        return {};

    vector<unsigned char> address(answer.data, answer.data + answer.size);
    if (std::count(address.begin(), address.end(), 0) == std::ssize(address))
        address.clear();
    return address;
}

/// Returns the address of the first physical adapter in name order.
vector<unsigned char> FindHardwareAddress()
{
    namespace fs = std::filesystem;
    std::error_code ignored;
    vector<fs::path> adapters;
    for (const auto& entry : fs::directory_iterator("/sys/class/net", ignored)) {
        if (fs::exists(entry.path() / "device", ignored))
            adapters.push_back(entry.path());
    }
    std::sort(adapters.begin(), adapters.end());

    for (const fs::path& adapter : adapters) {
        vector<unsigned char> address = ReadHardwareAddress(adapter.filename().string());
        if (!address.empty())
            return address;
    }
    return {};
}

/// Returns a null UID if the file is missing or too short.
UID ReadMachineID(const Path& path)
{
    // O_NONBLOCK, so that a FIFO planted by another user cannot block every program.
    const _AutoHandle file(open(path.SystemName().c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    unsigned char bytes[sizeof(UID)];
    return read(file.Get(), bytes, sizeof bytes) == sizeof bytes ? UID(bytes) : UID::Null;
}

bool SaveMachineID(const Path& path, const UID& id, bool mayReplace)
{
    constexpr mode_t k_ReadableByAll = 0644;
    Replacement file;
    return file.Begin(path, k_ReadableByAll)
        && fchmod(file.Descriptor().Get(), k_ReadableByAll) == 0
        && write(file.Descriptor().Get(), id.BinaryData(), sizeof id) == sizeof id
        && fsync(file.Descriptor().Get()) == 0 && file.Commit(mayReplace);
}

UID LoadOrMakeMachineID(const Path& path)
{
    const bool exists = File::Exists(path);
    if (exists) {
        LogSystem("Trying to load machine ID from " + path);
        if (const UID id = ReadMachineID(path))
            return id;
    }

    LogSystem("Generating new random machine ID");
    const UID id(true);
    LogInfo("Saving random machine ID to " + path);
    if (SaveMachineID(path, id, exists))
        return id;

    // Another program may have created the file concurrently; its ID takes precedence.
    if (const UID existing = ReadMachineID(path))
        return existing;
    LogWarning("Could not save the calculated machine ID so this machine will have a different ID "
               "on the next run");
    return id;
}

/// Prefers the machine-wide directory. Falls back to this user's temporary directory if that is
/// missing or not writable.
Path FindMachineIDFile()
{
    const Path folder = (File::GetMachineDir() / "..").MakeAbsolute();
    const bool usable =
        File::Exists(folder / "MachineID") || euidaccess(folder.SystemName().c_str(), W_OK) == 0;
    return (usable ? folder : File::GetTempDir()) / "MachineID";
}

UID FindMachineID()
{
    _CallEntry here;

    const String given = Platform::GetEnv("PLONIX_UNIQUE_ID");
    if (!given.Empty()) {
        const UID id(given, false);
        return id ? id : LoadOrMakeMachineID(given);
    }

    const vector<unsigned char> address = FindHardwareAddress();
    if (address.empty()) {
        LogWarning(
            "No network adapters found to use for generating Machine ID. Creating random ID");
        return LoadOrMakeMachineID(FindMachineIDFile());
    }

    unsigned char bytes[sizeof(UID)];
    for (size_t i = 0; i < sizeof bytes; ++i)
        bytes[i] = address[i % address.size()] ^ k_MachineMask.BinaryData()[i];
    return UID(bytes);
}

}

const UID& Platform::GetUniqueSystemID()
{
    static const UID id = FindMachineID();
    return id;
}

unsigned int Platform::GetMACAdress(unsigned char* address)
{
    if (!address)
        return 0;
    const vector<unsigned char> found = FindHardwareAddress();
    const size_t count = std::min<size_t>(found.size(), 8);
    std::copy_n(found.begin(), count, address);
    return count;
}

unsigned char* Platform::GetMagicPacket(unsigned char* packet)
{
    unsigned char address[8];
    const unsigned int count = std::min(GetMACAdress(address), 6U);
    if (count == 0)
        return packet;
    std::fill_n(packet, 6, 0xFF);
    for (int i = 0; i < 96; ++i)
        packet[6 + i] = address[i % count];
    return packet;
}

}
