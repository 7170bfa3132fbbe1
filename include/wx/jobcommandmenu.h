#pragma once

#include <zelk/string.h>

#include <wx/menu.h>

#include <map>
#include <memory>

namespace plonix {
using namespace zelk;

class Command;
class Job;

/// Shows the commands that a job's product offers, and runs the chosen one.
///
/// The owner may append items of its own before the first call of Fill, and passes each chosen ID to
/// TryCommand.
class JobCommandMenu : public wxMenu {
public:
    /// Menus of different kinds give the same command different IDs.
    explicit JobCommandMenu(const String& menuKind = "Job");

    /// Replaces the commands by those with one of the flags. A null job removes them.
    void Fill(const std::shared_ptr<Job>& job, int flags);
    /// Returns false if the ID belongs to another command.
    bool TryCommand(long id);

protected:
    void InsertCommand(const Command& command);
    /// Adds an item and returns its ID. The owner handles items that it adds itself.
    long DoInsertCommand(wxMenu& menu, const String& command, const String& item,
                         const String& help);

    /// Returns false to leave out a command.
    virtual bool Offers(const Command&) const { return true; }
    /// Returns false to cancel the command.
    virtual bool PreProcessCommand(const String& command, const String& item);
    virtual void DoProcessCommand(const String& command, const String& item);
    virtual void PostProcessCommand(const String& command, const String& item);

    std::shared_ptr<Job> m_Job;

private:
    struct Chosen {
        String command;
        String item;
    };

    String m_MenuKind;
    std::map<long, Chosen> m_Commands;
    int m_FirstItem = -1;
};

} // namespace plonix
