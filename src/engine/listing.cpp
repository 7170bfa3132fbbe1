#include "listing.h"

#include <plonix/failures.h>
#include <plonix/json.h>
#include <plonix/secrets.h>
#include <zelk/format.h>

#include "report.h"
#include "tools/arguments.h"

namespace plonix {
namespace {

/// Keeps the order of `names`, which need not be sorted, and inserts the common names between them.
vector<String> WithCommonNames(const vector<String>& names)
{
    const vector<String> common = Engine::CommonParameterNames();
    auto next = common.begin();

    vector<String> merged;
    for (const String& name : names) {
        while (next != common.end() && String::ciless()(*next, name))
            merged.push_back(*next++);
        if (next != common.end() && (*next %= name))
            ++next;
        merged.push_back(name);
    }
    merged.insert(merged.end(), next, common.end());
    return merged;
}

String RawValues(const Engine& engine, const CommandLine& commandLine)
{
    vector<String> names = ArgumentsOf(commandLine, "Raw");
    if (names.empty())
        names = engine.GetNames();
    if (commandLine.HasSwitch("Common"))
        names = WithCommonNames(names);

    String text;
    MaskSecrets(engine).Save(text, names, OptionsToStringMode::Lines);
    return text + "\n";
}

String EnginesAsJSON(const SelectedEngines& engines)
{
    vector<String> objects;
    for (const KnownEngine& engine : engines)
        objects.push_back(engine.record.ToJSON(engine.options).TrimLeft(","));
    return JSONArray(objects);
}

String TableRow(const KnownEngine& engine, const String& values)
{
    return engine.record.ID().ToString() + "\t" + engine.record.Name() + "\t" + values + "\n";
}

}

void ListEngines(const EngineRequest& request, const SelectedEngines& engines, Effects& effects)
{
    const CommandLine& commandLine = request.commandLine;
    if (commandLine.HasSwitch("JSON")) {
        effects.output = EnginesAsJSON(engines) + "\n";
        return;
    }

    if (engines.empty())
        effects.output = "No Engines found\n";
    const Time now = Time::CurrentTime();
    for (const KnownEngine& engine : engines) {
        effects.output += commandLine.HasSwitch("Raw") ? RawValues(engine.record, commandLine)
                                                       : EngineReport(engine.record, now);
    }
}

void ShowActive(const EngineRequest&, const SelectedEngines& engines, Effects& effects)
{
    for (const KnownEngine& engine : engines)
        effects.output += TableRow(engine, SFormat("%zu", engine.work.size()));
}

void ShowWork(const EngineRequest&, const SelectedEngines& engines, Effects& effects)
{
    for (const KnownEngine& engine : engines) {
        String ids;
        for (const auto& [id, name] : engine.work)
            AppendSeparated(ids, ",", id.ToString());
        effects.output += TableRow(engine, ids);
    }
}

void ShowFailures(const EngineRequest&, const SelectedEngines& engines, Effects& effects)
{
    effects.output = "ID\tName\tTypes\tJobs\tWork\n";
    for (const KnownEngine& engine : engines) {
        const auto [types, jobs, failures] = Failures::EngineFailureCounts(engine.record.ID());
        effects.output += TableRow(engine, SFormat("%llu\t%llu\t%llu", types, jobs, failures));
    }
}

void ShowJobFailures(const EngineRequest&, const SelectedEngines& engines, Effects& effects)
{
    for (const KnownEngine& engine : engines) {
        const UID id = engine.record.ID();
        effects.output += "Job failures on " + id.ToString() + " " + engine.record.Name() + "\n";
        for (const UID& job : Failures::JobsFailedOnEngine(id))
            effects.output += job.ToString() + "\n";
        effects.output += "\n";
    }
}

}
