#pragma once

#include <functional>

#include <plonix/command.h>
#include <plonix/job.h>
#include <plonix/processnames.h>
#include <wx/jobcommandmenu.h>

namespace plonix {

/// The commands of the watched job. An exception of a command leaves TryCommand.
class JobMenu : public JobCommandMenu {
public:
    /// Commands find the path that `selection` returns in the job's "Note".
    explicit JobMenu(std::function<Path()> selection) : m_Selection(std::move(selection)) {}

protected:
    /// Output is shown by the client, which supplies the socket that these commands connect.
    bool Offers(const Command& command) const override
    {
        return command.GetName() != c_Output && command.GetName() != c_OutputTrunc;
    }
    bool PreProcessCommand(const String&, const String&) override
    {
        m_Job->SetNote(m_Selection());
        return true;
    }
    void DoProcessCommand(const String& command, const String& item) override
    {
        m_Job->ProcessCommand(command, const_cast<char*>(item.c_str()));
    }

private:
    const std::function<Path()> m_Selection;
};

}
