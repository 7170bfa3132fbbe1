#pragma once

#include <memory>

#include <zelk/string.h>

namespace zelk {
class IniFile;
class InStream;
class OutStream;
}

namespace plonix {
using namespace zelk;

class FarmMirror;
class Job;

/// What can happen to a job or to a unit of work. The numbers are stored in rules.
namespace RuleEvent {
enum ID : int {
    Created,
    Updated,
    Paused,
    Resumed,
    FirstStarted,
    WorkAssigned,
    WorkStarted,
    WorkChanged,
    WorkFinished,
    WorkSucceeded,
    WorkFailed,
    Finished,
    Deleted
};
}

/// What a rule does. The numbers are stored in rules.
namespace RuleAction {
enum ID : int { Message, Sound, Email, Command, Save };
}

/// The keys of a rule's settings and of the options that the settings dialogs remember.
inline constexpr const char* k_DisplayMessage = "DisplayMessage";
inline constexpr const char* k_DoTimeout = "DoTimeout";
inline constexpr const char* k_Timeout = "Timeout";
inline constexpr const char* k_SoundFile = "SoundFile";
inline constexpr const char* k_DefaultSound = "Default";
inline constexpr const char* k_Command = "Command";
inline constexpr const char* k_Priority = "Priority";
inline constexpr const char* k_Visible = "Visible";
inline constexpr const char* k_WaitFor = "WaitFor";
inline constexpr const char* k_SaveFilename = "SaveFilename";
inline constexpr const char* k_SaveCustom = "SaveCustom";
inline constexpr const char* k_SaveAppend = "SaveAppend";
inline constexpr const char* k_SaveCustomFormat = "SaveCustomFormat";

/// A rule: when `Event` happens to a job that passes the filter, run `Action`.
///
/// The numbers come from files and can have values that this version does not know.
class Notification {
public:
    bool Enabled = true;
    bool AllJobs = false; ///< Every job passes the filter.
    String Parameter; ///< The job parameter that the filter compares with `Value`.
    int Comparison = 2;
    String Value;
    int Event = RuleEvent::Finished;
    bool OneTime = false; ///< Remove the rule after it has fired.
    int Action = RuleAction::Email;
    map<String, String> Settings; ///< Of the action. Keys left from earlier actions stay.

    /// Queues the action if the rule matches. Returns true if it does, even if the action is unknown
    /// or fails.
    bool Notify(int event, const std::shared_ptr<Job>& job, const FarmMirror& farm);

    /// Returns true if the rule is for this event and the job, or unit of work, passes the filter.
    bool Matches(int event, const Job& job, const FarmMirror& farm) const;
    /// Compares without regard to case.
    bool DoCompare(const String& actual) const;

    // Descriptions for lists and logs

    /// Translated.
    String GetJobsString() const;
    const char* GetEventString() const;
    const char* GetActionString() const;
    /// All three.
    String Describe() const;

    // Serialisation. Secrets are written as empty strings.

    /// Writes a record of the rule store.
    void Save(OutStream& out) const;
    /// Reads a record of any version up to the current one. Throws an Exception for a later one.
    void Load(InStream& in);
    /// Adds a section to an action file. It does not contain `OneTime`.
    void Save(IniFile& file) const;
    /// Reads the file's current section.
    void Load(IniFile& file);

private:
    bool PassesFilter(const Job& job, const FarmMirror& farm) const;
    bool IsPoolFilter() const;

    // These expand the settings and add the rest to the action queue. Settings that are missing are
    // added as empty strings.

    void NotifyMessage(const Job& job, const FarmMirror& farm);
    void NotifySound(const Job& job);
    void NotifyCommand(Job& job);
    void NotifySave(const Job& job);
    void LogAction(const char* what, const Job& job) const;
};

}
