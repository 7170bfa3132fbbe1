#include <zelk/applicationqueries.h>

#include <optional>

#include <zelk/application.h>
#include <zelk/calltrace.h>
#include <zelk/console.h>
#include <zelk/executable.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/platform.h>
#include <zelk/tokenizer.h>

#include "app/startuplog.h"

namespace zelk {
namespace {

/// A switch that prints one property of the program.
struct FactQuery {
    const char* name;
    const char* fact;
    String (*answer)();
};

String ReleaseAsTimeT()
{
    return SFormat("%lld", k_ReleaseDate.ToTimeT());
}

constexpr FactQuery k_FactQueries[] = {
    {"-version", "version", [] { return VER_STRING(k_PlonixVersion); }},
    {"-version-dec", "version (decimal)", [] { return SFormat("%u", k_PlonixVersion); }},
    {"-version-hex", "version (hex)", [] { return SFormat("0x%08X", k_PlonixVersion); }},
    {"-release-date", "release date",
     [] { return k_ReleaseDate.Format("%Y-%m-%d", /*toLocal=*/false); }},
    {"-release-date-ms", "release date (ms)",
     [] { return SFormat("%lld", k_ReleaseDate.TotalMilliseconds()); }},
    {"-release-date-timet", "release date (time_t)", ReleaseAsTimeT},
    {"-release-date-time-t", "release date (time_t)", ReleaseAsTimeT},
    {"-release-date-time_t", "release date (time_t)", ReleaseAsTimeT},
};

/// Parses `count` delimited numbers. Returns false if there are fewer, or on any other character.
bool SplitNumbers(const String& text, char delimiter, int* numbers, size_t count)
{
    const String allowed = String("0123456789") + delimiter;
    if (std::string_view(text).find_first_not_of(allowed) != std::string_view::npos)
        return false;

    const StringTokenizer parts(text, delimiter);
    for (size_t i = 0; i < count; ++i)
        numbers[i] = parts.GetChunk(i).Int();
    return parts.Count() >= count;
}

/// Parses the format that "--from-time" prints. Returns an error message, or null on success.
const char* ReadTime(const String& text, Time& time)
{
    const StringTokenizer parts(text, ' ');
    if (parts.Count() < 2)
        return "Unknown date time format";

    int date[3];
    if (!SplitNumbers(parts.GetChunk(0), '/', date, 3) || date[1] < 1 || date[1] > 12)
        return "Unknown date format";

    const StringTokenizer clock(parts.GetChunk(1), '.');
    if (clock.Count() < 2)
        return "Unknown time format";

    int hours[3];
    if (!SplitNumbers(clock.GetChunk(0), ':', hours, 3))
        return "Unknown hour:min:sec format";

    int milliseconds;
    if (!SplitNumbers(clock.GetChunk(1), ':', &milliseconds, 1))
        return "Unknown time format";

    time = Time(date[0], date[1], date[2], hours[0], hours[1], hours[2], milliseconds);
    return nullptr;
}

bool ConvertToTime(const String& text)
{
    LogSystem("Convert to Zelk Time: " + text);
    Time time;
    if (const char* error = ReadTime(text, time)) {
        stdErr.PutLine(error);
        return false;
    }
    stdOut.PutLine(SFormat("%lld", time.TotalMilliseconds()));
    return true;
}

/// Returns whether the query succeeded, or nothing if the command line is not a query.
std::optional<bool> RunQuery(const CommandLine& commandLine)
{
    for (const FactQuery& query : k_FactQueries) {
        if (commandLine.HasSwitch(query.name)) {
            LogSystem(String("Command line requested ") + query.fact);
            stdOut.PutLine(query.answer());
            return true;
        }
    }

    const auto arguments = [&](const char* name) { return commandLine.GetAllArguments(name); };
    if (commandLine.HasSwitch("-from-time")) {
        LogSystem("Convert from Zelk Time: " + arguments("-from-time"));
        stdOut.PutLine(Time(arguments("-from-time").Int64()).Format());
        return true;
    }
    if (commandLine.HasSwitch("-to-time"))
        return ConvertToTime(arguments("-to-time"));
    if (const String pipe = arguments("SendShutdown"); !pipe.Empty()) {
        LogSystem("Sending shutdown request to: " + pipe);
        return Application::SendShutdownRequest(pipe);
    }
    if (const String pipe = arguments("SendLogDump"); !pipe.Empty()) {
        LogSystem("Sending log dump reqeust to: " + pipe);
        return Application::SendLogDumpRequest(pipe);
    }
    if (commandLine.HasSwitch("SendToProc")) {
        const String pipe = commandLine.GetArgument("SendToProc", 0);
        const String request = arguments("SendToProc").Mid(pipe.Length() + 1);
        LogSystem("Sending request to: " + pipe + "\n\t" + request);
        return Application::SendRequest(pipe, request);
    }
    return std::nullopt;
}

}

bool Application::HandleCommandLine(CommandLine& commandLine)
{
    return AnswerQuery(commandLine);
}

bool AnswerQuery(const CommandLine& commandLine)
{
    _CallEntry here;

    const std::optional<bool> succeeded = RunQuery(commandLine);
    if (!succeeded.has_value())
        return false;
    if (*succeeded)
        DiscardStartupLog();
    else
        Executable::Fail(1);
    return true;
}

}
