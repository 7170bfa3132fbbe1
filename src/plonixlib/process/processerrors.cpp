#include <plonix/processjob.h>
#include <plonix/product.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "base/startup.h"
#include "process/errordetector.h"

namespace plonix {
namespace {

/// The exit code of a program that SIGKILL has ended, which the kernel sends when memory runs out.
constexpr int k_KilledExitCode = 137;

}

void ProcessJob::ProcessLine(const String& line)
{
    DetectErrorLine(line);
}

bool ProcessJob::AllowProcessError() const
{
    return m_Errors->IsEnabled(*this);
}

bool ProcessJob::DetectErrorLine(const String& line)
{
    const std::optional<String> error = m_Errors->FindError(*this, line);
    if (error)
        ProcessErrorLine(*error);
    return error.has_value();
}

void ProcessJob::ProcessErrorLine(const String& line)
{
    if (!AllowProcessError())
        return;
    m_ErrorSeen = true;
    LogWarning("Job '" + Name() + "' found error in work process output line:\n\t" + line);
    DoWorkParameterChange(p_LastError, line);
    Interrupt(JobStatus::Unsuccessful);
}

bool ProcessJob::ExcusesExitCode() const
{
    return m_Errors->ExcusesExitCode(*this);
}

bool ProcessJob::AcceptsExitCode(int exitCode) const
{
    if (exitCode != k_KilledExitCode && ExcusesExitCode()) {
        LogInfo("Not checking result code because of ignored error");
        return true;
    }
    if (!GetParameterOrOption(p_CheckReturnValue).Bool()) {
        LogInfo(WhoDecides(*this, p_CheckReturnValue) + String(" requests not to check exit code"));
        return true;
    }
    return exitCode == 0;
}

int ProcessJob::CheckResult(int exitCode)
{
    if (!AcceptsExitCode(exitCode)) {
        ReportFailure(SFormat("Process returned an unsuccessful exit code: %d", exitCode));
        return JobStatus::Unsuccessful;
    }
    LogInfo("Process finished successfully");
    return JobStatus::Complete;
}

// Merging values and restoring a default call no set handlers.

void ProcessJob::UpdateFromParent(const Job& parent)
{
    const String extended = Get(p_ExtendIgnoredErrors);
    Job::UpdateFromParent(parent);
    m_Errors->OnSettingsChanged();
    if (Get(p_ExtendIgnoredErrors) != extended)
        m_Errors->OnExtendChanged(*this);
}

bool ProcessJob::SetParameter(const String& name, const String& value)
{
    const bool wasStored = Has(name);
    const bool known = Job::SetParameter(name, value);
    if (wasStored && !Has(name) && m_Errors.IfCreated())
        m_Errors->OnSettingsChanged();
    return known;
}

void InstallProcessJobHandlers()
{
    const auto setMemoryUsage = [](PlonixObject& object, const String& name, const String& value) {
        object.Set(name, value);
        if (object.Parent())
            object.SetNote("Peak memory usage: " + value + " MB");
    };
    const auto setErrorSetting = [](PlonixObject& object, const String& name, const String& value) {
        object.Set(name, value);
        if (auto* job = dynamic_cast<ProcessJob*>(&object))
            job->m_Errors->OnSettingsChanged();
    };
    const auto setExtendIgnoredErrors = [](PlonixObject& object, const String& name,
                                           const String& value) {
        object.Set(name, value);
        if (auto* job = dynamic_cast<ProcessJob*>(&object))
            job->m_Errors->OnExtendChanged(*job);
    };

    Product::InstallSetHandler(set_NoteAsMemoryUsage, setMemoryUsage);
    Product::InstallSetHandler(set_ResetErrorDetection, setErrorSetting);
    Product::InstallSetHandler(set_RebuildErrorLists, setErrorSetting);
    Product::InstallSetHandler(set_ResetExtendIgnoredErrors, setExtendIgnoredErrors);
}

}
