#include "request.h"

#include <ranges>

#include <plonix/jobfactory.h>
#include <plonix/parametervalues.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/platform.h>

#include "commands.h"
#include "download.h"
#include "tools/arguments.h"

namespace plonix {
namespace {

void AddTarget(EngineTargets& targets, const String& word)
{
    const vector<UID> ids = LeadingIDs(word);
    for (const UID& id : ids) {
        LogDebug("... found UID: " + id.ToString());
        targets.ids.insert(id);
    }
    if (ids.empty()) {
        LogDebug("... found name: " + word);
        targets.names.insert(word);
    }
}

/// Returns what follows the command's parameters, which can look like switches.
CommandLine TargetsAndSwitches(const EngineRequest& request)
{
    // The last of the words before them takes the place of the program.
    vector<const char*> words;
    for (const String& word : request.commandLine.Argv() | std::views::drop(request.firstTarget))
        words.push_back(word.c_str());
    return CommandLine(static_cast<int>(words.size()), words.data());
}

/// Without the usage text, whose lines scripts could take for engines.
Refusal RefuseInOneLine(const String& error)
{
    Refusal refusal = Refuse(error);
    refusal.showsUsage = false;
    return refusal;
}

/// An empty pattern would match every engine without a note. The service could not report a
/// malformed one to the user.
std::optional<Refusal> CheckPatterns(const vector<String>& patterns)
{
    if (std::ranges::count(patterns, String()))
        return RefuseInOneLine("Missing regex pattern");
    try {
        for (const String& pattern : patterns)
            String().RegexMatch(pattern);
        return std::nullopt;
    } catch (const Exception& e) {
        return RefuseInOneLine(e.Message());
    }
}

std::optional<Refusal> ReadTargets(EngineRequest& request)
{
    LogDebug(SFormat("About to scan for engines, starting with arg %zu", request.firstTarget));
    const CommandLine rest = TargetsAndSwitches(request);
    const String error = CheckSwitches(rest, request.command->arguments + String(" -regex"));
    if (!error.Empty())
        return RefuseInOneLine(error);

    const vector<String> words = PlainWords(rest);
    if (request.command->Has(EngineCommand::k_OneTarget) && words.size() > 1)
        return RefuseSeveralDownloads();

    EngineTargets& targets = request.targets;
    for (const String& word : words)
        AddTarget(targets, word);
    targets.patterns = ArgumentsOf(rest, "regex");
    if (LacksArgument(rest, "regex"))
        targets.patterns.emplace_back(); // refused like an empty pattern
    // "List -JSON a" would otherwise list every engine. The switch itself takes no words.
    if (targets.Empty()) {
        for (const String& word : ArgumentsOf(rest, "JSON"))
            AddTarget(targets, word);
    }
    if (targets.Empty() && !request.command->Has(EngineCommand::k_AllByDefault))
        targets.ids.insert(Platform::GetUniqueSystemID());
    return CheckPatterns(targets.patterns);
}

/// Replaces the names in a list of IDs.
std::optional<Refusal>
ResolveList(PlonixObject& values, const char* setting, const char* kind,
            const std::function<std::optional<UID>(const String& name)>& find)
{
    if (!values.Has(setting))
        return std::nullopt;

    vector<String> ids;
    for (String& item : StringToStrings(values.Get(setting))) {
        item.Trim().Trim("{}");
        if (item.Empty() || (item %= "none"))
            continue;
        if (UID id; id.FromString(item))
            ids.push_back(item);
        else if (const std::optional<UID> found = find(item); !found)
            return Refuse(SFormat("There is no %s '%s'", kind, item.c_str()), k_ExitFailure);
        else if (*found)
            ids.push_back(found->ToString());
    }
    values.Set(setting, JoinStrings(ids, ","));
    return std::nullopt;
}

}

bool EngineTargets::Match(const Engine& engine) const
{
    const auto matches = [&](const String& pattern) {
        return engine.Name().RegexMatch(pattern) || engine.ID().ToString().RegexMatch(pattern)
            || engine.Note().RegexMatch(pattern);
    };
    return Empty() || ids.contains(engine.ID()) || names.contains(engine.Name())
        || std::ranges::any_of(patterns, matches);
}

Refusal Refuse(const String& error, ExitCode exitCode)
{
    LogError(error);
    return {"Error: " + error + "\n", exitCode};
}

std::optional<Refusal> DetermineCommand(const CommandLine& commandLine, EngineRequest& request)
{
    _CallEntry here;

    const String word = commandLine.GetArgument(nullptr, 0);
    LogInfo("command = '" + word + "'");
    request.commandLine = commandLine;
    request.command = FindEngineCommand(word);
    if (!request.command)
        return Refusal();

    request.needsWork = request.command->Has(EngineCommand::k_NeedsWork);
    if (auto refusal = request.command->readParameter(request))
        return refusal;
    if (!request.parameter.Empty())
        LogInfo("   Parameter = " + request.parameter);
    return ReadTargets(request);
}

CommandLine WithoutOptionValues(const CommandLine& commandLine)
{
    constexpr size_t k_OptionValue = 4;

    const String command = commandLine.GetArgument(nullptr, 0);
    if (command %= "ProductOption")
        return MaskWords(commandLine, {k_OptionValue});
    if (!(command %= "Set"))
        return commandLine;

    set<size_t> objects;
    const vector<String> words = PlainWords(commandLine);
    for (size_t i = 0; i < words.size(); ++i) {
        if (words[i].ContainsOneOf("=:"))
            objects.insert(i + 1);
    }
    return MaskWords(commandLine, objects);
}

std::optional<Refusal> ResolveProduct(EngineRequest& request)
{
    const bool setsOption = request.command->Has(EngineCommand::k_SetsProductOption);
    if (!setsOption && !request.command->Has(EngineCommand::k_SwitchesProduct))
        return std::nullopt;

    if (JobFactory::FindType(request.parameter, request.product)) {
        LogInfo("Found product: " + request.product.ToString());
        return std::nullopt;
    }
    return setsOption ? Refuse("The Product '" + request.parameter + "' does not exist")
                      : Refuse("Cannot find product: " + request.parameter, k_ExitFailure);
}

std::optional<Refusal> ResolveLists(EngineRequest& request, const map<UID, String>& pools)
{
    const auto findPool = [&](const String& name) { return FindPool(name, pools); };
    const auto findProduct = [](const String& name) {
        UID product;
        return JobFactory::FindType(name, product) ? std::optional(product) : std::nullopt;
    };
    if (auto refusal = ResolveList(request.values, p_Pools, "Pool", findPool))
        return refusal;
    return ResolveList(request.values, p_DisableProducts, "Product", findProduct);
}

}
