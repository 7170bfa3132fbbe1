#include "process/processlimits.h"

#include <plonix/processnames.h>
#include <zelk/format.h>
#include <zelk/log.h>

namespace plonix {

namespace {

using FractionalSeconds = std::chrono::duration<double>;

constexpr uint64 k_IdleChecksPerLogLine = 4;
/// The log keeps many debug lines in memory, and an output line can be a megabyte long.
constexpr size_t k_MaxLoggedLineLength = 1000;

/// A timeout that is negative or not a number never expires.
bool HasExpired(const String& timeout, FractionalSeconds elapsed)
{
    const double seconds = timeout.Float64();
    return timeout.ContainsOneOf("0123456789") && seconds >= 0 && elapsed.count() >= seconds;
}

bool IsValidRegex(const String& pattern)
{
    try {
        String().RegexMatch(pattern);
        return true;
    } catch (const Exception&) {
        return false; // the exception has been logged
    }
}

}

void ExpectedMessage::Set(const String& message, const String& type)
{
    if (message == m_Message && type == m_Type)
        return;
    m_Message = message;
    m_Type = type;
    m_Usable = !message.Empty() && (!(type %= "Regex") || IsValidRegex(message));
}

bool ExpectedMessage::Matches(const String& line) const
{
    if (!m_Usable)
        return false;
    if (Compare(line))
        return true;
    if (WouldLog(LogLevel::Debug))
        LogDebug(String(m_Label) + " Message no " + m_Type + " [" + m_Message
                 + "] in: " + line.Left(k_MaxLoggedLineLength));
    return false;
}

bool ExpectedMessage::Compare(const String& line) const
{
    if (m_Type %= "Match")
        return line == m_Message;
    if (m_Type %= "Start")
        return line.StartsWith(m_Message);
    if (m_Type %= "End")
        return line.EndsWith(m_Message);
    if (!(m_Type %= "Regex"))
        return line.Contains(m_Message);

    try {
        return line.RegexMatch(m_Message);
    } catch (const Exception&) {
        return false; // too complex for this line
    }
}

ProcessLimits::ProcessLimits(Job& unit, Clock::time_point start) : m_Unit(unit), m_Start(start)
{
    ReadMessages();
}

void ProcessLimits::ReadMessages()
{
    if (!m_StartupSeen)
        m_Startup.Set(m_Unit.GetParameterOrOption(p_StartupMessage),
                      m_Unit.GetParameterOrOption(p_StartupMessageType));
    if (!m_SuccessTime)
        m_Success.Set(m_Unit.GetParameterOrOption(p_SuccessMessage),
                      m_Unit.GetParameterOrOption(p_SuccessMessageType));
}

void ProcessLimits::OnLine(const String& line, Clock::time_point now)
{
    if (!m_StartupSeen && m_Startup.Matches(line)) {
        m_StartupSeen = true;
        m_Unit.SetNoteAndLog("Detected startup: " + line, LogLevel::Status);
    }
    if (!m_SuccessTime && m_Success.Matches(line)) {
        m_SuccessTime = now;
        m_Unit.SetNoteAndLog("Detected Success: " + line, LogLevel::Status);
    }
}

std::optional<ProcessLimits::Violation> ProcessLimits::Check(const Usage& usage,
                                                             Clock::time_point now)
{
    ReadMessages();
    if (auto violation = CheckStartupMessage(now))
        return violation;
    if (auto violation = CheckSuccessMessage(now))
        return violation;
    if (auto violation = CheckIdleTimeout(usage.processorTime, now))
        return violation;
    return CheckStartupMemory(usage.peakMegabytes, now);
}

std::optional<ProcessLimits::Violation>
ProcessLimits::CheckStartupMessage(Clock::time_point now) const
{
    if (m_StartupSeen)
        return std::nullopt;
    const String timeout = m_Unit.GetParameterOrOption(p_StartupMessageTimeout);
    if (!HasExpired(timeout, now - m_Start))
        return std::nullopt;
    return Violation{JobStatus::TimedOut,
                     "Job '" + m_Unit.Name() + "' no startup message after " + timeout
                         + " seconds. Stopping and requeuing it "};
}

std::optional<ProcessLimits::Violation>
ProcessLimits::CheckSuccessMessage(Clock::time_point now) const
{
    if (!m_SuccessTime)
        return std::nullopt;
    const String timeout = m_Unit.GetParameterOrOption(p_SuccessMessageTimeout);
    if (!HasExpired(timeout, now - *m_SuccessTime))
        return std::nullopt;
    return Violation{JobStatus::Complete,
                     "Successful Job '" + m_Unit.Name() + "' process still running after " + timeout
                         + " seconds. Attempting to kill it now."};
}

std::optional<ProcessLimits::Violation> ProcessLimits::CheckIdleTimeout(Time processorTime,
                                                                        Clock::time_point now)
{
    const FractionalSeconds limit(m_Unit.GetParameterOrOption(p_IdleTimeout).Float64());
    if (limit.count() == 0)
        return std::nullopt;

    if (processorTime != m_LastProcessorTime) {
        m_LastProcessorTime = processorTime;
        m_IdleSince = now;
        m_IdleChecks = 0;
        return std::nullopt;
    }

    if (++m_IdleChecks % k_IdleChecksPerLogLine == 0)
        LogInfo(SFormat("... work is idle for approximately %llu seconds ... usage: ",
                        m_IdleChecks / k_IdleChecksPerLogLine)
                + processorTime.FormatSpan());

    if (m_IdleSince && now - *m_IdleSince > limit)
        return Violation{JobStatus::TimedOut,
                         "Job '" + m_Unit.Name() + "' has been idle for "
                             + Time(now - *m_IdleSince).FormatSpan("%S.%x seconds")
                             + ". Attempting to kill and requeue it."};
    return std::nullopt;
}

std::optional<ProcessLimits::Violation>
ProcessLimits::CheckStartupMemory(unsigned int peak, Clock::time_point now) const
{
    constexpr int k_ShortestSetting = 3; // as in "1/1"
    String setting = m_Unit.GetParameterString(p_StartupMemoryJob);
    if (setting.Length() < k_ShortestSetting)
        setting = m_Unit.GetOption(p_StartupMemoryEngine);
    if (!setting.Contains("/"))
        return std::nullopt;

    const unsigned int required = setting.LeftFirst("/").Uint();
    const unsigned int seconds = setting.RightFirst("/").Uint();
    if (seconds == 0 || now - m_Start < std::chrono::seconds(seconds) || peak >= required)
        return std::nullopt;
    return Violation{JobStatus::Unsuccessful,
                     SFormat("Job '%s' failed to exceed minimum startup memory usage: Used %u MB "
                             "Requires %uMB (%u seconds)",
                             m_Unit.Name().c_str(), peak, required, seconds)};
}

}
