#include "process/capturedoutput.h"

#include <plonix/appqueries.h>
#include <plonix/processnames.h>
#include <zelk/application.h>
#include <zelk/calltrace.h>
#include <zelk/filefinder.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "process/outputtext.h"
#include "process/sharedlogs.h"

namespace plonix {

namespace {

constexpr int k_CaptureAttempts = 3;
constexpr std::chrono::milliseconds k_CaptureRetryDelay(250);
constexpr std::chrono::seconds k_CaptureIdleLimit(15);

Path CaptureDirectory(const Job& unit)
{
    const Path configured = unit.GetParameterOrOption(p_OutputPath);
    if (!configured.Empty())
        return configured.Dequote().MakeSafe(/*keepRoot=*/true, "_");

    // Workers of several users can share the log directory.
    constexpr int k_SharedDirectoryMode = 01777;
    const Path directory = Application::GetLogDir() / "WorkLogs" / unit.Parent().ToString();
    directory.MakeDir(k_SharedDirectoryMode);
    return directory;
}

/// Cuts UTF-8 between two characters.
String Shorten(const String& text, int limit)
{
    while (limit > 0 && limit < text.Length() && (text[limit] & 0xC0) == 0x80)
        --limit;
    return text.Left(limit);
}

/// A unit's name can contain that of its job, so both are limited.
String CaptureName(const Job& unit)
{
    constexpr int k_Longest = 255 - std::ssize("-1000000.log");

    const auto job = AppQueries::Current().GetJobByID(unit.Parent());
    String name = Shorten(unit.Name(), k_Longest / 2);
    if (job)
        name = Shorten(job->Name(), k_Longest - 1 - name.Length()) + '-' + name;
    return Path(name).MakeSafe(/*keepRoot=*/false, "_").Replace(" ", "_");
}

/// Returns false if the name is taken. Another unit may take it at any moment.
bool CreateExclusively(File& file, const Path& path)
{
    const auto isTaken = [&] { return FileFinder().Find(path); };
    if (isTaken())
        return false;
    try {
        file.SetFilename(path, File::k_Write | File::k_Create | File::k_Exclusive, /*open=*/true);
        return true;
    } catch (const FileException&) {
        if (!isTaken())
            throw;
        return false;
    }
}

}

CapturedOutput::CapturedOutput(Job& unit, const String& title) : m_Unit(unit)
{
    _CallEntry here;

    try {
        Create(title);
        Publish();
    } catch (const std::exception&) {
        LogWarning("Could not generate captured output file for Job: " + unit.Name());
    }
    m_File.CeaseUsing();
}

void CapturedOutput::Create(const String& title)
{
    const Path directory = CaptureDirectory(m_Unit);
    const String name = CaptureName(m_Unit);
    m_Path = directory / (name + ".log");
    directory.MakeDir();
    for (int number = 1; !CreateExclusively(m_File, m_Path); ++number)
        m_Path = directory / (name + SFormat("-%d.log", number));
    WriteText(m_File, OutputHeader(title));
}

void CapturedOutput::Publish()
{
    LogInfo("Saving output for Job '" + m_Unit.Name() + "' in file: " + m_Path);
    m_Unit.DoWorkParameterChange(p_OutputLogFile, m_Path);
    if (const UID share = ShareJobLog(m_Unit.Parent(), m_Path))
        m_Unit.DoWorkParameterChange(p_Note, "Served Log: " + share.ToString());
}

void CapturedOutput::Append(std::string_view lines, Clock::time_point now)
{
    if (!m_Saving)
        return;

    m_LastWrite = now;
    const String text = WithCRLF(lines);
    for (int attempt = 1; attempt <= k_CaptureAttempts; ++attempt) {
        if (attempt > 1)
            Platform::Sleep(k_CaptureRetryDelay);
        if (TryAppend(text))
            return;
    }
    m_Saving = false;
    LogError("Job '" + m_Unit.Name() + "' stopped saving captured output to '" + m_Path
             + "' due to exception");
}

bool CapturedOutput::TryAppend(const String& text)
{
    _CallEntry here;

    try {
        if (!m_File.IsUsable()) {
            LogDebug(" _AutoOutFile re-opening: " + m_Path);
            m_File.SetFilename(m_Path, File::k_Write | File::k_Create | File::k_Append,
                               /*open=*/true);
        }
        WriteText(m_File, text);
        return true;
    } catch (const Exception&) {
        m_File.CeaseUsing();
        return false;
    }
}

void CapturedOutput::CloseIfIdle(Clock::time_point now)
{
    if (!m_File.IsUsable() || now - m_LastWrite <= k_CaptureIdleLimit)
        return;
    LogDebug(" _AutoOutFile closing: " + m_Path);
    m_File.CeaseUsing();
}

}
