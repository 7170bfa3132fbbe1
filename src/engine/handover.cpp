#include "handover.h"

#include <ranges>
#include <span>

#include <zelk/calltrace.h>
#include <zelk/log.h>

#include "commands.h"
#include "tools/arguments.h"
#include "tools/output.h"

namespace plonix {
namespace {

bool SuitsService(const EngineRequest& request)
{
    const CommandLine& commandLine = request.commandLine;
    const bool mayBeAnotherFarm =
        commandLine.HasSwitch("Master") || commandLine.HasSwitch("MasterPort");
    // Switches are removed and reordered, which would change a parameter that looks like one.
    const bool parametersArePlain = PlainWords(commandLine).size() >= request.firstTarget;

    return request.command->Has(EngineCommand::k_Forwarded) && !request.parameterIsFile
        && !mayBeAnotherFarm && parametersArePlain;
}

/// Leaves out the switches that configure the console program.
vector<String> WordsForService(const CommandLine& commandLine)
{
    vector<String> words = PlainWords(commandLine);
    if (commandLine.HasSwitch("regex"))
        words.push_back("-regex");
    std::ranges::copy(ArgumentsOf(commandLine, "regex"), std::back_inserter(words));
    return words;
}

String JoinWords(std::span<const String> words)
{
    String line;
    for (const String& word : words)
        AppendSeparated(line, " ", word.Empty() || word.Contains(" ") ? '"' + word + '"' : word);
    return line;
}

}

std::optional<String> LineForService(const EngineRequest& request)
{
    if (!SuitsService(request))
        return std::nullopt;

    const vector<String> words = WordsForService(request.commandLine);
    const String line = JoinWords(words);
    const CommandLine received = SplitServiceLine(line);
    if (!std::ranges::equal(received.Argv() | std::views::drop(1), words))
        return std::nullopt;
    return line;
}

CommandLine SplitServiceLine(const String& line)
{
    return CommandLine("EngineService " + String(line).Trim());
}

String PrintableServiceLine(const String& line)
{
    const CommandLine masked = WithoutOptionValues(SplitServiceLine(line));
    return JoinWords(std::span(masked.Argv()).subspan(1));
}

bool HandToService(const EngineRequest& request)
{
    _CallEntry here;

    const std::optional<String> line = LineForService(request);
    if (!line)
        return false;
    if (!Application::SendRequest(k_EngineServicePipe, *line)) {
        LogStatus("Unable to send command line to service ... reverting to normal operation");
        return false;
    }

    const String text = "Sent '" + PrintableServiceLine(*line) + "' request to Engine Service";
    LogStatus(text);
    TryPrintLine(text);
    return true;
}

}
