#include <wx/jobcommandmenu.h>

#include <wx/control.h>
#include <wx/msgdlg.h>

#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/product.h>
#include <wx/commandids.h>
#include <wx/wxplonixmessagebox.h>
#include <wx/wxpstring.h>
#include <zelk/log.h>
#include <zelk/tokenizer.h>

namespace plonix {

JobCommandMenu::JobCommandMenu(const String& menuKind) : m_MenuKind(menuKind) {}

void JobCommandMenu::Fill(const std::shared_ptr<Job>& job, int flags)
{
    LogDebug(job ? "JobCommandMenu being filled from: " + job->Name()
                 : String("JobCommandMenu being set to empty job"));
    if (m_FirstItem < 0)
        m_FirstItem = static_cast<int>(GetMenuItemCount());
    while (static_cast<int>(GetMenuItemCount()) > m_FirstItem)
        Destroy(FindItemByPosition(m_FirstItem));

    m_Job = job;
    const auto product = job ? JobFactory::GetProduct(job->Type()) : nullptr;
    if (!product)
        return;
    if (m_FirstItem > 0)
        AppendSeparator();
    for (unsigned i = 0; i < product->GetCommandCount(); ++i) {
        const std::shared_ptr<const Command> command = product->GetCommand(i);
        if ((command->GetFlags() & flags) && Offers(*command))
            InsertCommand(*command);
    }
}

void JobCommandMenu::InsertCommand(const Command& command)
{
    if (command.IsSeparator()) {
        AppendSeparator();
        return;
    }

    const String& name = command.GetName();
    const String items = command.Itemize(*m_Job);
    if (items.Empty()) {
        m_Commands[DoInsertCommand(*this, name, String(), command.GetHelp())] = {name, String()};
        return;
    }

    auto* menu = new wxMenu;
    for (const String& item : StringTokenizer(items, ';').GetAll())
        m_Commands[DoInsertCommand(*menu, name, item, command.GetHelp())] = {name, item};
    AppendSubMenu(menu, wxControl::EscapeMnemonics(ToWx(name)), ToWx(command.GetHelp()));
}

long JobCommandMenu::DoInsertCommand(wxMenu& menu, const String& command, const String& item,
                                     const String& help)
{
    constexpr std::string_view k_Disabled = "DISABLED:";

    String label = item.Empty() ? command : item;
    const bool disabled = label.StartsWith(k_Disabled);
    if (disabled)
        label.Erase(0, k_Disabled.size());

    const int id = GetCommandId(m_MenuKind, command, item);
    menu.Append(id, wxControl::EscapeMnemonics(ToWx(label)), ToWx(help))->Enable(!disabled);
    return id;
}

bool JobCommandMenu::TryCommand(long id)
{
    const auto found = m_Commands.find(id);
    if (!m_Job || found == m_Commands.end())
        return false;

    const Chosen chosen = found->second; // a handler can fill the menu again
    if (PreProcessCommand(chosen.command, chosen.item)) {
        DoProcessCommand(chosen.command, chosen.item);
        PostProcessCommand(chosen.command, chosen.item);
    }
    return true;
}

bool JobCommandMenu::PreProcessCommand(const String&, const String&)
{
    return true;
}

void JobCommandMenu::DoProcessCommand(const String& command, const String& item)
{
    try {
        m_Job->ProcessCommand(command, const_cast<char*>(item.c_str()));
    } catch (const Exception& e) {
        wxMessageBox(_("Unable to execute Job command: '") + ToWx(command + "'\n" + ReasonOf(e)),
                     _("PlonixGui Error"));
    }
}

void JobCommandMenu::PostProcessCommand(const String&, const String&) {}

}
