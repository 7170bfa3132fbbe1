#pragma once

#include <atomic>
#include <optional>

#include <plonix/job.h>
#include <zelk/guarded.h>

namespace plonix {

/// Finds errors in a unit's output lines, and keeps track of those that its settings ignore.
///
/// The settings are read on first use and cached. `unit` is always the job that owns the detector.
///
/// Thread-safe.
class ErrorDetector {
public:
    ErrorDetector() = default;
    /// The copy reads the settings again.
    ErrorDetector(const ErrorDetector& other) : m_Ignored(other.m_Ignored.Copy()) {}

    bool IsEnabled(const Job& unit) { return CurrentRules(unit)->enabled; }
    /// Returns the trimmed line, with the error marked, if it is an error that is not ignored.
    /// Reports an ignored error as a note.
    std::optional<String> FindError(Job& unit, const String& line);
    /// True if an error was ignored and "ExtendIgnoredErrors" is on.
    bool ExcusesExitCode(const Job& unit) const;

    /// Makes the next use read the settings again.
    void OnSettingsChanged() { ++m_SettingsVersion; }
    /// Call this after "ExtendIgnoredErrors" has changed.
    void OnExtendChanged(Job& unit);

private:
    struct Rules {
        unsigned int settingsVersion;
        bool enabled;
        bool atLineStart;
        vector<String> errorTexts;
        vector<String> ignoreTexts;
    };

    struct Ignored {
        vector<String> lines; // distinct; at most one more than are reported
        bool exitCodeNoted = false;
    };

    std::shared_ptr<const Rules> CurrentRules(const Job& unit);
    void ReportIgnored(Job& unit, const String& line, const String& marked);

    std::atomic<unsigned int> m_SettingsVersion = 0;
    Guarded<std::shared_ptr<const Rules>> m_Rules;
    Guarded<Ignored> m_Ignored;
};

/// Returns "Engine" if the unit leaves a `BoolOverride` parameter to the engine, otherwise "Job".
const char* WhoDecides(const Job& unit, const String& name);

}
