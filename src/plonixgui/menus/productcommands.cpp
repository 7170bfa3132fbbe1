#include "menus/productcommands.h"

#include <functional>
#include <memory>

#include <wx/control.h>
#include <wx/menu.h>
#include <wx/translation.h>

#include <plonix/distributornames.h>
#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/mergenames.h>
#include <plonix/processnames.h>
#include <plonix/product.h>
#include <wx/commandids.h>
#include <wx/wxplonixmessagebox.h>
#include <wx/wxpstring.h>
#include <zelk/tokenizer.h>

#include "farm/jobinfo.h"
#include "farm/mastersettings.h"
#include "farm/windows.h"
#include "farm/worklist.h"
#include "lists/questions.h"
#include "lists/selection.h"

namespace plonix {
namespace {

/// What a command applies to. The first flag selects the commands that a product offers on it.
enum class Target { Jobs = Command::ForParent, Work = Command::ForChild };

struct Chosen {
    Target target;
    String command;
    String item; // empty for a command without a submenu
};

map<int, Chosen>& GetChosen()
{
    static auto& commands = *new map<int, Chosen>;
    return commands;
}

void OperateOn(Target target, const std::function<void(const std::shared_ptr<Job>&)>& operation)
{
    if (target == Target::Jobs)
        OperateOnJobs(JobChoice::All, [&](const auto& job) { operation(job->GetJob()); });
    else
        OperateOnWork([&](const auto& work) { operation(work->work); });
}

/// Calls `operation` for the first record of each product.
void OperateOnProducts(Target target, const std::function<void(const Job&)>& operation)
{
    set<UID> types;
    if (target == Target::Jobs) {
        OperateOnJobs(JobChoice::All, [&](const std::shared_ptr<JobInfo>& job) {
            if (types.insert(job->Type()).second)
                operation(*job->GetJob());
        });
    } else {
        OperateOnWork([&](const std::shared_ptr<WorkInfo>& unit) {
            if (types.insert(unit->work->Type()).second)
                operation(*unit->work);
        });
    }
}

void AppendItem(wxMenu& menu, Target target, const Command& command, const String& item)
{
    constexpr std::string_view k_Disabled = "DISABLED:";

    const int id = GetCommandId(target == Target::Jobs ? "Job" : "Work", command.GetName(), item);
    GetChosen().insert_or_assign(id, Chosen{target, command.GetName(), item});

    String label = item.Empty() ? command.GetName() : item;
    const bool isDisabled = label.StartsWith(k_Disabled);
    if (isDisabled)
        label.Delete(0, k_Disabled.size());
    menu.Append(id, wxControl::EscapeMnemonics(ToWx(label)), ToWx(command.GetHelp()))
        ->Enable(!isDisabled);
}

void AppendCommand(wxMenu& menu, Target target, const Command& command, const Job& job)
{
    if (command.IsSeparator()) {
        menu.AppendSeparator();
        return;
    }
    const String items = command.Itemize(job);
    if (items.Empty())
        return AppendItem(menu, target, command, {});

    auto submenu = std::make_unique<wxMenu>();
    for (const String& item : StringTokenizer(items, ';').GetAll())
        AppendItem(*submenu, target, command, item);
    if (submenu->GetMenuItemCount() == 0)
        submenu->Append(wxID_ANY, _("Empty"))->Enable(false);
    menu.AppendSubMenu(submenu.release(), wxControl::EscapeMnemonics(ToWx(command.GetName())),
                       ToWx(command.GetHelp()));
}

/// The output window runs these commands, because it supplies the socket that they connect.
bool ShowsOutput(const String& command)
{
    return command == c_Output || command == c_OutputTrunc;
}

/// A merge cannot be stopped for its image, so at least one of the units must render a pass.
bool IsOffered(const Command& command)
{
    if (command.GetName() != c_StopAndMerge)
        return true;
    bool rendersPass = false;
    OperateOn(Target::Work, [&rendersPass](const std::shared_ptr<Job>& unit) {
        rendersPass |= unit->Get(p_WorkType) == "1";
    });
    return rendersPass;
}

/// Appends each command once, for the first record whose product offers it.
void AppendCommands(wxMenu& menu, Target target)
{
    set<String> names;
    OperateOnProducts(target, [&](const Job& job) {
        const auto product = JobFactory::GetProduct(job.Type());
        if (!product)
            return;
        for (size_t i = 0; i < product->GetCommandCount(); i++) {
            const std::shared_ptr<const Command> command = product->GetCommand(i);
            if (!(command->GetFlags() & static_cast<int>(target))
                || IsRestricted(command->GetRestrictionName()) || !IsOffered(*command)
                || !names.insert(command->GetName()).second)
                continue;
            if (names.size() == 1 && menu.GetMenuItemCount() > 0)
                menu.AppendSeparator();
            AppendCommand(menu, target, *command, job);
        }
    });
}

void Run(const Chosen& chosen, Job& job)
{
    try {
        job.ProcessCommand(chosen.command, const_cast<char*>(chosen.item.c_str()));
    } catch (const Exception& e) {
        const char* kind = chosen.target == Target::Jobs ? "Job" : "Work";
        wxPlonixMessageBox(ToWx(String("Unable to execute ") + kind + " command: '" + chosen.command
                                + "'\n" + ReasonOf(e)),
                           chosen.command);
    }
}

}

void AppendJobCommands(wxMenu& menu)
{
    AppendCommands(menu, Target::Jobs);
}

void AppendWorkCommands(wxMenu& menu)
{
    AppendCommands(menu, Target::Work);
}

void ShowWorkOutput(const String& command)
{
    size_t count = 0;
    OperateOnWork([&count](const WorkList::Work&) { count++; });
    if (ConfirmManyWindows(count))
        OperateOnWork([&](const WorkList::Work& work) { OpenWorkOutput(work, command); });
}

bool RunProductCommand(int id)
{
    const auto found = GetChosen().find(id);
    if (found == GetChosen().end())
        return false;

    const Chosen chosen = found->second;
    if (chosen.target == Target::Work && ShowsOutput(chosen.command)) {
        ShowWorkOutput(chosen.command);
        return true;
    }
    size_t count = 0;
    OperateOn(chosen.target, [&count](const std::shared_ptr<Job>&) { count++; });
    if (ConfirmManyRuns(count, ToWx(chosen.command)))
        OperateOn(chosen.target, [&](const std::shared_ptr<Job>& job) { Run(chosen, *job); });
    return true;
}

}
