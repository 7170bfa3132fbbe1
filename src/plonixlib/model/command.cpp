#include <plonix/command.h>

#include <plonix/help.h>

#include "handlertable.h"

namespace plonix {

using Itemizers = HandlerTable<Command::Itemizer>;

String Command::GetHelp() const
{
    return DefaultHelpTexts::IdToText(m_Help);
}

void Command::SetHelp(const String& text)
{
    m_Help = DefaultHelpTexts::TextToId(text);
}

String Command::Itemize(const Job& job) const
{
    const auto itemizer = Itemizers::Instance().Find(m_Itemizer);
    return itemizer ? (*itemizer)(m_Name, job) : String();
}

void Command::InstallSubMenuItemizer(const String& name, Itemizer itemizer)
{
    Itemizers::Instance().Install(name, std::move(itemizer));
}

vector<String> Command::GetAllItemizers()
{
    return Itemizers::Instance().Names();
}

}
