#include <zelk/platform.h>

#include <arpa/inet.h>
#include <sys/stat.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <mutex>
#include <random>
#include <thread>

#include <zelk/calltrace.h>
#include <zelk/file.h>
#include <zelk/format.h>

#include "system/useraccount.h"

namespace zelk {
namespace {

String ReadHostname()
{
    char name[256] = "";
    gethostname(name, sizeof name - 1);
    return name;
}

/// Replaces non-ASCII bytes with hexadecimal, because tools on other platforms cannot display them.
String ToAsciiName(const String& name)
{
    String ascii;
    for (const char c : name) {
        const unsigned char byte = c;
        if (byte > 127)
            ascii.AppendHex(byte, 2, false, true);
        else
            ascii += c;
    }
    return ascii;
}

String UnlessZero(const char* format, unsigned int value)
{
    return value == 0 ? String() : SFormat(format, value);
}

String DescribeStage(unsigned int stage)
{
    constexpr unsigned int k_Released = 240;
    if (stage == 0 || stage == k_Released)
        return String();
    if (stage < 128)
        return SFormat(" Alpha %u", stage);
    if (stage < k_Released)
        return SFormat(" Beta %u", stage - 128);
    return SFormat("  (%02x)", stage);
}

struct RandomNumbers {
    std::mutex lock;
    std::mt19937 generator{std::random_device{}()};
};

RandomNumbers& GetRandomNumbers()
{
    static RandomNumbers& numbers = *new RandomNumbers;
    return numbers;
}

}

String Platform::Name(int platform)
{
    constexpr const char* k_Names[] = {"Windows", "Linux", "Mac"};
    if (platform < 0 || platform >= static_cast<int>(std::size(k_Names)))
        return SFormat("Unknown: %d", platform);
    return k_Names[platform];
}

const String& Platform::GetComputerName()
{
    static const String& name = *new String(ToAsciiName(GetLocalHostname().LeftFirst(".")));
    return name;
}

const String& Platform::GetLocalHostname()
{
    static const String& name = *new String(ReadHostname());
    return name;
}

String Platform::GetCurrentUserName()
{
    return FindUserAccount().name;
}

String Platform::GetUserAtMachine()
{
    return GetCurrentUserName() + '@' + GetComputerName();
}

short Platform::ToNet(short value)
{
    return htons(value);
}

int Platform::ToNet(int value)
{
    return htonl(value);
}

void Platform::RandSeed(unsigned int seed)
{
    RandomNumbers& numbers = GetRandomNumbers();
    std::lock_guard hold(numbers.lock);
    numbers.generator.seed(seed);
}

void Platform::RandSeed()
{
    RandSeed(std::random_device{}());
}

float Platform::Rand()
{
    RandomNumbers& numbers = GetRandomNumbers();
    std::lock_guard hold(numbers.lock);
    constexpr int k_FloatBits = 24;
    return (numbers.generator() >> (32 - k_FloatBits)) / static_cast<float>((1 << k_FloatBits) - 1);
}

int Platform::Rand(int min, int max)
{
    return static_cast<int>(Rand() * (static_cast<double>(max) - min) + min);
}

bool Platform::Randomly(float percent)
{
    return percent > 0 && percent >= Rand() * 100;
}

void Platform::Sleep(Timeout timeout)
{
    if (timeout.IsInfinite() || timeout.Duration().count() == 0)
        Yield();
    else
        std::this_thread::sleep_for(timeout.Duration());
}

void Platform::Yield()
{
    std::this_thread::yield();
}

Path Platform::GetCurrentDir()
{
    std::error_code ignored;
    return std::filesystem::current_path(ignored).string();
}

Path Platform::SetCurrentDir(const Path& folder, LogLevel level)
{
    _CallEntry here;

    const Path before = GetCurrentDir();
    if (chdir(folder.SystemName().c_str()) != 0)
        FileException::Throw(folder, "Platform", "SetCurrentDir", Err::NotFound,
                             "Path not found: " + folder, level, k_LastOSError);
    return before;
}

void Platform::Permissions(const Path& path, int mode)
{
    _CallEntry here;

    if (chmod(path.SystemName().c_str(), mode) != 0)
        FileException::Throw(path, "Platform", "Permissions", Err::CallFailed,
                             "Could not change permissions", LogLevel::Error, k_LastOSError);
}

String VER_STRING(unsigned int version)
{
    const auto field = [version](int shift, unsigned int mask = 0xFF) {
        return version >> shift & mask;
    };
    const unsigned int form = field(28, 0xF);
    if (form == 3)
        return SFormat("Version %u.%u", field(16), field(8)) + UnlessZero(" Update %u", field(0))
            + UnlessZero(" Beta %u", field(24, 0xF));
    if (form == 4)
        return "Plonix " + UnlessZero("(%u) ", field(24, 0xF)) + SFormat("%u", 2000 + field(16))
            + UnlessZero(" Update %u", field(8)) + DescribeStage(field(0));
    return String("Version ").AppendHex(version, 8, true, true);
}

}
