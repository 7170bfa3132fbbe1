#pragma once

#include <chrono>
#include <condition_variable>
#include <filesystem>

#include <gtest/gtest.h>
#include <plonix/jobevents.h>
#include <plonix/plonixapp.h>
#include <plonix/processjob.h>

#include "plonixlib/testjobs.h"
#include "support/sandbox.h"

/// Helpers for tests of jobs that run a program.
namespace test {

/// Returns a new, empty directory.
inline std::string NewDirectory()
{
    const std::string directory = Folder() + "/" + UID(/*generate=*/true).ToString().c_str();
    std::filesystem::create_directories(directory);
    return directory;
}

/// Records what one unit of work reports to the master, and keeps it from being sent. Thread-safe.
class WorkReports : public Receiver {
public:
    using Report = std::pair<std::string, std::string>; // a name and a value

    explicit WorkReports(const Job& unit) : m_Unit(unit.ID())
    {
        WorkParameterChangedEvt::AddHandler(this, &WorkReports::Record);
    }
    ~WorkReports() override { DisconnectAll(); }

    std::vector<Report> All() const { return m_Reports.Copy(); }

    std::vector<std::string> Of(const std::string& name) const
    {
        std::vector<std::string> values;
        for (const Report& report : All()) {
            if (report.first == name)
                values.push_back(report.second);
        }
        return values;
    }

    /// Empty if there was no such report.
    std::string Last(const std::string& name) const
    {
        const std::vector<std::string> values = Of(name);
        return values.empty() ? "" : values.back();
    }

    /// Returns false if no value that starts with `prefix` is reported within a minute.
    [[nodiscard]] bool WaitFor(const std::string& name, const std::string& prefix = "")
    {
        auto reports = m_Reports.Lock();
        return reports.WaitFor(m_Changed, std::chrono::minutes(1), [&] {
            return std::ranges::any_of(*reports, [&](const Report& report) {
                return report.first == name && report.second.starts_with(prefix);
            });
        });
    }

private:
    void Record(WorkParameterChangedEvt& event)
    {
        if (event.job->ID() != m_Unit)
            return;
        event.allow = false;
        m_Reports.Lock()->emplace_back(event.name, event.value);
        m_Changed.notify_all();
    }

    const UID m_Unit;
    Guarded<std::vector<Report>> m_Reports;
    std::condition_variable m_Changed;
};

/// Runs "Executable" with the fake renderer's script in the value "Script".
class ScriptedJob : public ProcessJob {
public:
    using ProcessJob::CreateRealCommandLine;
    using ProcessJob::DetectErrorLine;
    using ProcessJob::ErrorSeen;

    String CreateCommandLine(Path& executable) override
    {
        executable = GetParameterOrOption(p_Executable);
        return executable.Enquote() + " --script \"" + Get("Script") + '"';
    }

    void OnProcessSpawned() override
    {
        if (onSpawned)
            onSpawned();
    }

    void ProcessLine(const String& line) override
    {
        if (onLine)
            onLine(line);
        ProcessJob::ProcessLine(line);
    }

    std::function<void()> onSpawned;
    std::function<void(const String&)> onLine;

private:
    Distributor& DoGetDistributor() override { return m_Distributor; }

    IdleDistributor m_Distributor;
};

/// A unit of a ScriptedJob with a product of its own. It runs the fake renderer in `directory`, and
/// saves its output there.
struct ScriptedUnit {
    explicit ScriptedUnit(const String& script = {}, const OptionMap& values = {},
                          std::span<const ParameterChange> defaults = {})
        : job(NewJob(Install(defaults),
                     {{p_Executable, Program("fakerenderer")},
                      {p_StartDirectory, directory},
                      {p_OutputPath, directory},
                      {"Script", script}})),
          unit(std::static_pointer_cast<ScriptedJob>(NewUnit(*job)))
    {
        for (const auto& [name, value] : values)
            unit->Set(name, value);
    }

    ScriptedJob* operator->() const { return unit.get(); }

    void SetEngineOption(const String& name, const String& value) const
    {
        PlonixApp::GetOptions().SetValue(unit->Type().ToString(), name, value);
    }

    static UID Install(std::span<const ParameterChange> defaults)
    {
        const auto product = NewProduct<ScriptedJob>();
        ProcessJob::FillProduct(*product);
        ChangeRows(*product, defaults);
        JobFactory::InstallProduct(product);
        return product->GetType();
    }

    const std::string directory = NewDirectory();
    const std::shared_ptr<Job> job;
    const std::shared_ptr<ScriptedJob> unit;
    WorkReports reports{*unit};
};

}
