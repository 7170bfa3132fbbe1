#include "changes.h"

#include <plonix/enginemessages.h>
#include <plonix/jobfactory.h>
#include <plonix/machinemessages.h>
#include <plonix/product.h>
#include <plonix/secrets.h>
#include <plonix/wakeonlan.h>
#include <plonix/workmessages.h>
#include <zelk/commandstring.h>
#include <zelk/log.h>
#include <zelk/platform.h>

namespace plonix {
namespace {

constexpr std::string_view k_ScriptMark = "#!";

/// Queues a copy of the engine's record, and returns it for the caller to change.
Engine& SendCopy(const KnownEngine& engine, Effects& effects)
{
    const auto message = EngineMsg::Create(engine.record);
    effects.messages.push_back(message);
    return *message;
}

/// Replaces all options of the product on the engine, leaving out those at their default.
void SendOptions(const KnownEngine& engine, const UID& product, const OptionMap& options,
                 Effects& effects)
{
    const auto message = EngineOptionsMsg::Create();
    message->AddEngine(engine.record.ID());
    message->AddOptions(product, options);
    effects.messages.push_back(message);
}

/// Replaces the engine's options with those of another one, but keeps its secrets.
void CopyOptions(const ProductOptions& copied, const KnownEngine& engine, Effects& effects)
{
    for (auto [product, options] : copied) {
        const auto type = JobFactory::GetProduct(product);
        if (const auto own = engine.options.find(product); own != engine.options.end()) {
            for (const auto& [name, value] : own->second) {
                if (IsSecret(name, type.get()))
                    options[name] = value;
            }
        }
        SendOptions(engine, product, options, effects);
    }
}

template <class Msg>
void SendGivenOptions(const EngineRequest& request, const set<UID>& engines, Effects& effects)
{
    for (const auto& [product, options] : request.productOptions) {
        const auto message = Msg::Create();
        message->m_Engines = engines;
        message->m_ProductID = product;
        message->m_Options = options;
        effects.messages.push_back(message);
    }
}

void SendMachineAction(MachineMsg::Action action, const SelectedEngines& engines, Effects& effects)
{
    for (const KnownEngine& engine : engines) {
        const auto message = MachineMsg::Create();
        message->m_Action = action;
        message->m_Target = engine.record.ID();
        effects.messages.push_back(message);
    }
}

set<UID> IDsOf(const SelectedEngines& engines)
{
    set<UID> ids;
    for (const KnownEngine& engine : engines)
        ids.insert(engine.record.ID());
    return ids;
}

void StopWork(const EngineRequest& request, const KnownEngine& engine, Effects& effects)
{
    const String reason = request.inService
        ? "Engine shell service on " + Application::GetMachineName()
            + " disabled engine and stopped work"
        : Platform::GetUserAtMachine() + " asked to disable engine and stop work";

    for (const auto& [id, name] : engine.work) {
        if (request.inService) {
            LogInfo("   Stopping Work: " + id.ToString());
        } else {
            const String line = "Stopping Work  {" + id.ToString() + "}  " + name;
            LogInfo(line);
            effects.output += "    " + line + "\n";
        }
        effects.messages.push_back(StopWorkMsg::Create(id, JobStatus::UserAborted, reason));
    }
}

/// Returns a command that writes the script to a file and runs its interpreter. An engine only
/// starts programs, and not every interpreter can read a script from an argument.
String CommandForScript(const String& script)
{
    constexpr const char* k_RunCopy =
        R"(file=$(mktemp) && interpreter=$1 && shift && printf %s "$@" >"$file" && )"
        R"($interpreter "$file"; rm -f "$file")";
    constexpr int k_MaxArgument = 100'000; // Linux allows 128 KB for each

    const String interpreter = script.LeftFirst("\n").Mid(k_ScriptMark.size()).Trim();
    vector<String> words = {"/bin/sh", "-c", k_RunCopy, "sh", interpreter};
    for (int i = 0; i < script.Length(); i += k_MaxArgument)
        words.push_back(script.Mid(i, k_MaxArgument));
    return JoinCommand(words);
}

/// Replaces the settings of `engine`, but neither its identity nor its machine facts.
void CopySettings(const CommonEngine& settings, Engine& engine)
{
    engine.CopyCommon(settings);
    engine.ConformDefaults();

    const vector<String> common = Engine::CommonParameterNames();
    for (const auto& [name, value] : settings.GetValues()) {
        if (!std::ranges::binary_search(common, name, String::ciless()))
            engine.Set(name, value);
    }
}

}

void EnableEngines(const EngineRequest&, const SelectedEngines& engines, Effects& effects)
{
    for (const KnownEngine& engine : engines)
        SendCopy(engine, effects).SetEnabled(true);
}

void DisableEngines(const EngineRequest& request, const SelectedEngines& engines, Effects& effects)
{
    for (const KnownEngine& engine : engines)
        SendCopy(engine, effects).SetEnabled(false);

    // Afterwards, so that the stopped units do not move to another of these engines.
    if (request.parameter.Bool()) {
        for (const KnownEngine& engine : engines)
            StopWork(request, engine, effects);
    }
}

void SetProcs(const EngineRequest& request, const SelectedEngines& engines, Effects& effects)
{
    const unsigned int cores = request.parameter.Uint();
    for (const KnownEngine& engine : engines)
        SendCopy(engine, effects).SetUseCores(std::min(cores, engine.record.MaxCores()));
}

void SetIdleSleepTime(const EngineRequest& request, const SelectedEngines& engines,
                      Effects& effects)
{
    for (const KnownEngine& engine : engines)
        SendCopy(engine, effects).SetIdleSleepTime(request.parameter.Uint());
}

void SetNote(const EngineRequest& request, const SelectedEngines& engines, Effects& effects)
{
    for (const KnownEngine& engine : engines)
        SendCopy(engine, effects).SetNote(request.parameter);
}

void EnableProduct(const EngineRequest& request, const SelectedEngines& engines, Effects& effects)
{
    const String id = request.product.ToString();
    for (const KnownEngine& engine : engines) {
        if (engine.record.CanWorkOnType(request.product)) {
            LogInfo("Product already enabled on: " + engine.record.Name());
            continue;
        }
        vector<String> disabled = StringToStrings(engine.record.Get(p_DisableProducts));
        std::erase_if(disabled, [&](String entry) { return entry.Trim() %= id; });
        SendCopy(engine, effects).Set(p_DisableProducts, StringsToString(disabled));
    }
}

void DisableProduct(const EngineRequest& request, const SelectedEngines& engines, Effects& effects)
{
    for (const KnownEngine& engine : engines) {
        if (!engine.record.CanWorkOnType(request.product)) {
            LogInfo("Product already disabled on: " + engine.record.Name());
            continue;
        }
        String disabled = engine.record.Get(p_DisableProducts);
        AppendSeparated(disabled, ",", request.product.ToString());
        SendCopy(engine, effects).Set(p_DisableProducts, disabled);
    }
}

void SetProductOption(const EngineRequest& request, const SelectedEngines& engines,
                      Effects& effects)
{
    const auto product = JobFactory::GetProduct(request.product);
    const Parameter* const parameter = product ? product->FindParam(request.optionName) : nullptr;
    const String value =
        parameter ? parameter->FromDisplay(request.optionValue) : request.optionValue;
    const String shown = MaskSecret(request.optionName, value, product.get());
    // It is stored all the same, because modules can have options of their own.
    if (product && !parameter) {
        effects.output += "Warning: '" + request.optionName + "' is not a known option of "
            + product->Name() + "\n";
    }
    for (const KnownEngine& engine : engines) {
        const auto current = engine.options.find(request.product);
        OptionMap options = current == engine.options.end() ? OptionMap() : current->second;
        options[request.optionName] = value;
        SendOptions(engine, request.product, options, effects);
        effects.output += "Product Option '" + request.optionName + "' new value: " + shown + "\n";
    }
}

void SetValues(const EngineRequest& request, const SelectedEngines& engines, Effects& effects)
{
    if (request.setsDefaults) {
        const auto message = DefaultEngineMsg::Create();
        message->Clone(request.values);
        effects.messages.push_back(message);
        return SendGivenOptions<DefaultEngineOptionsMsg>(request, {}, effects);
    }

    for (const KnownEngine& engine : engines) {
        SendCopy(engine, effects).Merge(request.values);
        if (request.copiesEngine)
            CopyOptions(request.productOptions, engine, effects);
    }
    if (!request.copiesEngine)
        SendGivenOptions<EngineOptionsMsg>(request, IDsOf(engines), effects);
}

void CopyIniFile(const EngineRequest& request, const SelectedEngines& engines, Effects& effects)
{
    IniFile file(request.settingsFile);
    file.ResetCurrentSection();
    CommonEngine settings;
    ProductOptions productOptions;
    settings.FromEngineINI(file, productOptions);
    settings.SetParent(k_DefaultEngineID);

    for (const KnownEngine& engine : engines) {
        CopySettings(settings, SendCopy(engine, effects));
        for (const auto& [product, options] : productOptions)
            SendOptions(engine, product, options, effects);
    }
}

void ResetFailures(const EngineRequest&, const SelectedEngines& engines, Effects& effects)
{
    for (const UID& id : IDsOf(engines))
        effects.messages.push_back(ResetEngineFailuresMsg::Create(id));
}

void RunCommand(const EngineRequest& request, const SelectedEngines& engines, Effects& effects)
{
    const bool isScript = request.parameter.StartsWith(k_ScriptMark);
    const String command = isScript ? CommandForScript(request.parameter) : request.parameter;
    for (const UID& id : IDsOf(engines)) {
        const auto message = ExecuteCommandMsg::Create();
        message->m_IDs = {id};
        message->m_Command = command;
        effects.messages.push_back(message);
    }
}

void SleepEngines(const EngineRequest&, const SelectedEngines& engines, Effects& effects)
{
    SendMachineAction(MachineMsg::Sleep, engines, effects);
}

void RebootEngines(const EngineRequest&, const SelectedEngines& engines, Effects& effects)
{
    SendMachineAction(MachineMsg::Reboot, engines, effects);
}

void ShutDownEngines(const EngineRequest&, const SelectedEngines& engines, Effects& effects)
{
    SendMachineAction(MachineMsg::Shutdown, engines, effects);
}

void StopComponents(const EngineRequest&, const SelectedEngines& engines, Effects& effects)
{
    const auto message = StopPlonixOnNodeMsg::Create();
    message->m_Machines = IDsOf(engines);
    effects.messages.push_back(message);
}

void WakeEngines(const EngineRequest&, const SelectedEngines& engines, Effects& effects)
{
    if (engines.empty())
        effects.output = "No Engines found\n";
    for (const KnownEngine& engine : engines) {
        if (engine.record.Online())
            continue;
        if (!engine.record.CanBeWoken()) {
            effects.output +=
                "No hardware address is known for engine: " + engine.record.Name() + "\n";
            continue;
        }
        effects.output += TryToWake(engine.record) ? "Sent WOL packet to engine: "
                                                   : "Could not send a WOL packet to engine: ";
        effects.output += engine.record.Name() + "\n";
    }
}

}
