#include "enginehandlers.h"

#include <plonix/clientmessages.h>
#include <plonix/engineevents.h>
#include <plonix/enginemessages.h>
#include <plonix/engineoptions.h>
#include <plonix/jobfactory.h>
#include <plonix/machinemessages.h>
#include <plonix/plonixapp.h>
#include <plonix/product.h>
#include <plonix/productevents.h>
#include <plonix/secrets.h>
#include <plonix/settingmessages.h>
#include <plonix/setupoptions.h>
#include <zelk/log.h>
#include <zelk/process.h>

#include "cleanupthread.h"
#include "enginerecord.h"

namespace plonix {
namespace {

void ReplaceOptions(const String& section, const OptionMap& values)
{
    OptionsFile& options = PlonixApp::GetOptions();
    const OptionsFile::PauseAutoWrite pause(options);

    // Running units must not see the section empty.
    const IniFile::WriteLock lock(options);
    options.ClearSection(section);
    options.InsertSection(section);
    for (const auto& [name, value] : values)
        options.SetValue(name, value);
}

void StopEngineModeGui(const std::shared_ptr<ShutdownMsg>&)
{
    if (Application::SendShutdownRequest("PlonixGui-EngineMode"))
        LogDebug("Passed the shutdown request on to the graphical client");
}

}

EngineHandlers::EngineHandlers(EngineRecord& engine, CleanupThread* cleanup)
    : m_Engine(engine),
      m_Cleanup(cleanup)
{
    EngineMsg::s_Signal.Connect(this, &EngineHandlers::OnEngineMessage);
    EngineOptionsMsg::s_Signal.Connect(this, &EngineHandlers::OnEngineOptionsMsg);
    SetMasterOptionsMsg::s_Signal.Connect(this, &EngineHandlers::OnSetMasterOptionsMsg);
    ExecuteCommandMsg::s_Signal.Connect(this, &EngineHandlers::OnExecuteCommandMsg);
    ShutdownMsg::s_Signal.Connect(this, StopEngineModeGui);
    EngineUpdatedEvt::AddHandler(this, [this](const Engine& updated) { m_Engine.Update(updated); });
    EngineDefaultChangedEvt::AddHandler(
        this, [this](EngineDefaultChangedEvt&) { m_Engine.ConformDefaults(); });
    EngineDefaultOptionChangedEvt::AddHandler(this, [this](EngineDefaultOptionChangedEvt& event) {
        const UID type = event.product->GetType();
        if (ConformOptions(m_MasterOptions, type, event.options))
            StoreOptions(type);
    });
}

void EngineHandlers::OnEngineMessage(const std::shared_ptr<EngineMsg>& message)
{
    _CallEntry here;

    if (message->ID() != m_Engine.ID())
        return;

    m_ListedProducts.clear();
    LogInfo("Notified of changed Engine information");
    EngineUpdatedEvt event;
    event.Clone(*message);
    event.Trigger();

    const PlonixObject settings({UID::Null, UID::Null, m_Engine.Get().GetValues()});
    LogInfo("Engine settings:\n" + MaskSecrets(settings).ToString(OptionsToStringMode::Lines));
}

void EngineHandlers::OnEngineOptionsMsg(const std::shared_ptr<EngineOptionsMsg>& message)
{
    _CallEntry here;

    if (!message->m_ProductID && message->m_Engines.empty())
        return OnEndOfOptions();
    if (!message->m_Engines.contains(m_Engine.ID()))
        return LogInfo("Ignoring EngineOptionsMsg because our ID is not in it");

    const String section = message->m_ProductID.ToString();
    const auto product = JobFactory::GetProduct(message->m_ProductID);
    const String name = product ? "'" + product->Name() + "' - " : String();
    LogInfo("Notified of changed Options for Type " + name + "{" + section + "}");
    for (const auto& [option, value] : MaskSecrets(message->m_Options, product.get()))
        LogInfo("Non-default parameter: " + option + " = " + value);

    m_ListedProducts.insert(message->m_ProductID);
    m_MasterOptions[message->m_ProductID] = message->m_Options;
    StoreOptions(message->m_ProductID);
}

void EngineHandlers::OnEndOfOptions()
{
    for (auto& [product, options] : m_MasterOptions) {
        if (options.empty() || m_ListedProducts.contains(product))
            continue;
        LogInfo("The Options for Type {" + product.ToString() + "} have been reset");
        options.clear();
        StoreOptions(product);
    }
}

void EngineHandlers::StoreOptions(const UID& product)
{
    const String section = product.ToString();
    const auto [own, isFirst] = m_FileOptions.try_emplace(product);
    if (isFirst)
        own->second = PlonixApp::GetOptions().GetSection(section);

    OptionMap options = m_MasterOptions[product];
    options.insert(own->second.begin(), own->second.end());
    ReplaceOptions(section, options);
}

void EngineHandlers::OnSetMasterOptionsMsg(const std::shared_ptr<SetMasterOptionsMsg>& message)
{
    const auto days = message->m_Values.find(o_OutputFileCleanup);
    if (m_Cleanup && days != message->m_Values.end())
        m_Cleanup->SetDays(days->second.Uint());
}

void EngineHandlers::OnExecuteCommandMsg(const std::shared_ptr<ExecuteCommandMsg>& message)
{
    _CallEntry here;

    if (!message->m_IDs.contains(m_Engine.ID()))
        return LogDebug("Message was sent to wrong engine to execute:  " + message->m_Command);

    LogDebug("Executing the following command on the engine:  " + message->m_Command);
    try {
        const Process command(message->m_Command, Process::k_ShowWindow);
    } catch (const Exception&) {
        // It has been logged, and the master expects no answer.
    }
}

}
