#include "tools/arguments.h"

#include <plonix/secrets.h>

#include "tools/output.h"

namespace plonix {
namespace {

/// The switches of clients, masters and workers that no usage text of a tool has. Scripts pass the
/// same ones to all programs.
constexpr const char* k_OtherSwitches =
    "-AllowMultiple -ClientInterface -ClientPort -DeleteOutputAfter -DisableMessenger "
    "-Heartbeat -KeepAlive -keygen -ListenForShutdown -LogCleanup -LogMessages -LogSubFolder "
    "-LogWithPID -LostClient -MasterDatabase -MaxJobFailures -MaxTypeFailures -NoDefaultMaster "
    "-NoDeferredSend -NoSleep -noudp -OptionsFolder -PlonixOptionsFile -ReportStatistics -RTime "
    "-SendLogDump -SendShutdown -SetClientPreresolve -SetProcAffinity -StartEngine -StartMaster "
    "-StartRamparo -StartVistoral -StartVivizu -TrackMemory -UpgradeRestart -WaitForPID";

bool IsSwitch(const CommandLine& commandLine, const String& word)
{
    return word.StartsWith("-") && commandLine.HasSwitch(word.Mid(1).c_str());
}

/// Finds a switch in a usage text, such as "-Tab" in "[-Tab/-Comma]".
bool Names(String usage, const String& word)
{
    return (" " + usage.ReplaceAny("[]/,\n", " ") + " ").FindNoCase(" " + word + " ") >= 0;
}

}

vector<String> ArgumentsOf(const CommandLine& commandLine, const char* name)
{
    vector<String> words;
    for (int i = 0; i < commandLine.GetArgumentCount(name); ++i)
        words.push_back(commandLine.GetArgument(name, i));
    return words;
}

bool LacksArgument(const CommandLine& commandLine, const char* name)
{
    const vector<String>& words = commandLine.Argv();
    for (size_t i = 1; i < words.size(); ++i) {
        const bool isLast = i + 1 == words.size() || IsSwitch(commandLine, words[i + 1]);
        if (isLast && (words[i] %= String("-") + name))
            return true;
    }
    return false;
}

vector<UID> LeadingIDs(String word)
{
    constexpr int k_Length = 36;

    vector<UID> ids;
    for (UID id; id.FromString(word); word = word.Mid(k_Length).TrimLeft(",; \r\n"))
        ids.push_back(id);
    return ids;
}

bool AsksForUsage(const CommandLine& commandLine)
{
    return commandLine.HasSwitch("h") || commandLine.HasSwitch("help")
        || commandLine.HasSwitch("-help");
}

String CheckSwitches(const CommandLine& commandLine, const String& usage)
{
    const auto takesOneWord = [&](const String& word) {
        return IsSwitch(commandLine, word) && Names(k_CommonSwitchesUsage, word)
            && !(word %= "-Master");
    };
    const String known = JoinStrings({usage, k_CommonSwitchesUsage, k_OtherSwitches}, " ");

    const vector<String>& words = commandLine.Argv();
    for (size_t i = 1; i < words.size(); ++i) {
        if (IsSwitch(commandLine, words[i])) {
            if (!Names(known, words[i]))
                return "Unknown switch: " + words[i];
        } else if (i > 2 && takesOneWord(words[i - 2]) && !IsSwitch(commandLine, words[i - 1])) {
            return "Unexpected word after " + words[i - 2] + ": " + words[i];
        }
    }
    return {};
}

CommandLine MaskWords(const CommandLine& commandLine, const set<size_t>& positions)
{
    vector<const char*> words;
    for (const String& word : commandLine.Argv())
        words.push_back(positions.contains(words.size()) ? k_SecretMask : word.c_str());
    return CommandLine(static_cast<int>(words.size()), words.data());
}

}
