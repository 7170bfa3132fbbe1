#include "wardletapp.h"

#include <plonix/clientmessages.h>
#include <plonix/machinemessages.h>
#include <plonix/messenger.h>
#include <plonix/settingmessages.h>
#include <plonix/setupoptions.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/platform.h>

#include "switches.h"
#include "switchtable.h"
#include "tools/arguments.h"
#include "tools/output.h"

namespace plonix {
namespace {

String FormatMasterInfo(const MasterInfoMsg& info)
{
    const std::pair<const char*, String> lines[] = {
        {"Master ID", info.m_ID.ToString()},
        {"Master Name", info.m_MachineName},
        {"Master Version", VER_STRING(info.m_Version)},
        {"Master Released", info.m_ReleaseDate.Format("%Y-%m-%d", /*toLocal=*/false)},
        {"Master Started", info.m_StartTime.Format(k_DefaultDateTime)},
        {"Default Idle Timeout", SFormat("%u minutes", info.m_IdleTimeout)},
        {"Message", info.m_Message},
    };

    String text;
    for (const auto& [label, value] : lines)
        text += label + (":\t" + value) + "\n";
    return text;
}

/// The command line is logged before the master's products can say which options are passwords.
CommandLine WithoutTypeOptionValues(const CommandLine& commandLine)
{
    constexpr size_t k_ValueOffset = 3;

    set<size_t> values;
    for (size_t i = 0; i < commandLine.Argv().size(); ++i) {
        if (commandLine.Argv()[i] %= "-TypeOption")
            values.insert(i + k_ValueOffset);
    }
    return MaskWords(commandLine, values);
}

}

bool WardletApp::Startup(CommandLine& commandLine)
{
    if (AsksForUsage(commandLine)) {
        Fail(k_ExitUsage);
        Print(WardletUsage());
        return false;
    }

    m_Words.assign(commandLine.Argv().begin() + 1, commandLine.Argv().end());
    m_JSON = commandLine.HasSwitch("JSON");
    Handle<PathTranslationsMsg>(std::bind_front(&WardletApp::OnPathTranslations, this));
    Handle<SetMasterOptionsMsg>(std::bind_front(&WardletApp::OnSetMasterOptionsMsg, this));
    Messenger::SetClientInfo(UID(/*generate=*/true), k_MinimalClient);
    CommandLine logged = WithoutTypeOptionValues(commandLine);
    return ToolApp::Startup(logged);
}

void WardletApp::OnConnected(bool)
{
    _CallEntry here;

    if (m_Step == Step::Products)
        ProcessCommandLine();
    else if (m_Step == Step::ProductOptions)
        AskForProductOptions();
    else if (m_Step == Step::UserLimits)
        AskForUserLimits();
}

void WardletApp::ProcessCommandLine()
{
    // Null if the connection has just been lost; the next one starts over.
    const std::shared_ptr<MasterInfoMsg> info = Messenger::MasterInfo();
    if (!info)
        return;

    LogSystem("Received products: Parsing command line");
    if (!ParseCommandLine(m_Words, m_Requests)) {
        LogSystem("No valid options were found to send");
        Finish(k_ExitFailure);
        return Print(WardletUsage());
    }

    if (m_Requests.failed)
        Fail(k_ExitFailure);
    if (m_Requests.showInfo)
        Print(FormatMasterInfo(*info));
    AskForProductOptions();
}

void WardletApp::AskForProductOptions()
{
    m_Step = Step::ProductOptions;
    m_ProductOptions.clear();

    const auto question = GetMasterOptionsMsg::Create();
    for (const auto& [type, changes] : m_Requests.productOptions) {
        if (changes.keepOthers)
            question->m_Names.push_back(type.ToString());
    }
    if (question->m_Names.empty())
        return QueueMessages();

    // A product without options gets no answer. This name gets an empty one, which marks the end.
    question->m_Names.push_back(o_Distribution);
    Send(question);
}

void WardletApp::OnSetMasterOptionsMsg(const SetMasterOptionsMsg& message)
{
    if (UID type; type.FromString(message.m_Section))
        m_ProductOptions[type] = message.m_Values;
    else if (m_Step == Step::ProductOptions && message.m_Values.empty())
        QueueMessages();
    else if (m_Step == Step::UserLimits && !message.m_Values.empty())
        ProcessUserLimits(message.m_Values);
}

void WardletApp::QueueMessages()
{
    LogSystem("Queue Messages");
    if (!m_Requests.distributionOptions.empty())
        SendOptions(o_Distribution, m_Requests.distributionOptions);
    for (const auto& [type, changes] : m_Requests.productOptions) {
        if (const std::optional<OptionMap> options = changes.ApplyTo(type, m_ProductOptions[type]))
            SendOptions(type.ToString(), *options);
    }
    if (!m_Requests.limits.empty()) {
        const auto message = SetMasterLimitsMsg::Create();
        message->m_Limits = m_Requests.limits;
        Send(message);
    }
    if (!m_Requests.restrictions.empty()) {
        const auto message = SetMasterRestrictionsMsg::Create();
        message->m_Restrictions = m_Requests.restrictions;
        Send(message);
    }
    if (m_Requests.dumpLogs)
        Send(LogDumpMsg::Create());
    AskForUserLimits();
}

void WardletApp::AskForUserLimits()
{
    m_Step = Step::UserLimits;
    if (m_Requests.userLimits.empty())
        return ProcessPathTranslations();

    const auto question = GetMasterOptionsMsg::Create();
    question->m_Names = {o_UserLimits};
    Send(question);
}

void WardletApp::ProcessUserLimits(const OptionMap& options)
{
    const auto found = options.find(o_UserLimits);
    if (found == options.end()) {
        RefuseSwitch("Called GetMasterOptions, but returned msg did not set o_UserLimits data.");
        return ProcessPathTranslations();
    }

    String list = found->second;
    for (const UserLimitRequest& request : m_Requests.userLimits) {
        if (request.action == UserLimitRequest::Display)
            Print(FormatUserLimits(list));
        else
            list = EditUserLimits(list, request);
    }
    if (list != found->second)
        SendOptions(o_Distribution, {{o_UserLimits, list}});
    ProcessPathTranslations();
}

void WardletApp::OnPathTranslations(const PathTranslationsMsg& message)
{
    m_Translations = message.m_Translations;
    if (m_Step == Step::Translations)
        ProcessPathTranslations();
}

void WardletApp::ProcessPathTranslations()
{
    m_Step = Step::Translations;
    const TranslationChanges& changes = m_Requests.translations;
    if (m_Requests.superExit || (changes.Empty() && !m_Requests.showTranslations))
        return SendLastMessages();
    if (!m_Translations)
        return;

    if (m_Requests.showTranslations)
        Print(m_JSON ? TranslationsAsJSON(*m_Translations) : TranslationsAsText(*m_Translations));
    if (!changes.Empty()) {
        LogInfo("Adding/Removing path translations");
        const auto message = PathTranslationsMsg::Create();
        message->m_Translations = changes.ApplyTo(*m_Translations);
        Send(message);
    }
    SendLastMessages();
}

/// These can end the master, so they follow the changes that needed an answer from it.
void WardletApp::SendLastMessages()
{
    m_Step = Step::Exit;
    if (m_Requests.superExit)
        Send(ShutdownMsg::Create());
    if (m_Requests.reboot)
        SendMachineAction(MachineMsg::Reboot);
    if (m_Requests.shutdown)
        SendMachineAction(MachineMsg::Shutdown);
    for (const std::shared_ptr<Message>& message : m_Requests.productMessages)
        Send(message);

    // The master passes its shutdown on to this program too.
    if (m_Requests.superExit)
        return RunUntilStopped();
    LogSystem("Wait For Messages");
    Finish();
}

void WardletApp::SendOptions(const String& section, OptionMap values)
{
    const auto message = SetMasterOptionsMsg::Create();
    message->m_Section = section;
    message->m_Values = std::move(values);
    Send(message);
}

/// The null target is the master's own machine.
void WardletApp::SendMachineAction(int action)
{
    const auto message = MachineMsg::Create();
    message->m_Action = action;
    Send(message);
}

}
