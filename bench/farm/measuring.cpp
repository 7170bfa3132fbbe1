#include "measuring.h"

#include <algorithm>
#include <filesystem>
#include <thread>

namespace bench {
namespace {

double ReadMegabytes(const std::string& status, std::string_view field)
{
    return std::stod(status.substr(status.find(field) + field.size())) / 1024;
}

size_t CountEntries(const std::filesystem::path& directory)
{
    return std::ranges::distance(std::filesystem::directory_iterator(directory));
}

}

Seconds Median(vector<Seconds> samples)
{
    std::ranges::sort(samples);
    return samples.at(samples.size() / 2);
}

Usage::Usage(const FarmProgram& program)
{
    const auto pid = static_cast<pid_t>(program.ProcessID());
    clockid_t clock;
    timespec time;
    if (clock_getcpuclockid(pid, &clock) || clock_gettime(clock, &time))
        throw std::runtime_error("A program has ended");
    cpu = time.tv_sec * 1s + time.tv_nsec * 1ns;

    const std::filesystem::path directory = "/proc/" + std::to_string(pid);
    const std::string status = ContentsOf((directory / "status").c_str());
    megabytes = ReadMegabytes(status, "VmRSS:");
    peakMegabytes = ReadMegabytes(status, "VmHWM:");
    threads = CountEntries(directory / "task");
    descriptors = CountEntries(directory / "fd");
}

double SettledMegabytes(const FarmProgram& master)
{
    std::this_thread::sleep_for(15s); // it does so every ten seconds
    return Usage(master).megabytes;
}

std::string RunShell(const String& command)
{
    FILE* const pipe = popen(command.c_str(), "re");
    std::string output;
    for (int c; pipe && (c = fgetc(pipe)) != EOF;)
        output += static_cast<char>(c);
    if (!pipe || pclose(pipe) != 0)
        throw std::runtime_error(("Failed: " + command).c_str());
    return output;
}

}
