#include "parameters.h"

#include <plonix/enginevalues.h>
#include <plonix/json.h>
#include <zelk/console.h>
#include <zelk/filestream.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/tokenizer.h>

namespace plonix {
namespace {

/// Counts switches too, so that a note or a value can begin with a hyphen.
String Word(const EngineRequest& request, int index)
{
    return request.commandLine.GetArgument(nullptr, index);
}

bool IsFlagWord(const String& word)
{
    constexpr const char* k_Words[] = {"true", "false", "yes", "no", "on", "off", "0", "1"};
    return std::ranges::any_of(k_Words, [&](const char* flag) { return word %= flag; });
}

String ReadWholeFile(const Path& path)
{
    InFile file(path);
    std::string contents(file.Size(), '\0');
    contents.resize(file.Read(contents.data(), static_cast<int>(contents.size())));
    return String(contents);
}

/// Refuses an object from which StringToOptions would drop text: only double quotes keep it from
/// ending a value at a ',', ':' or '='.
std::optional<Refusal> CheckObject(const String& object)
{
    String name;
    for (StringTokenizer pairs(String(object).Trim().Trim("{}"), ','); pairs.HasMore();) {
        const String pair = pairs.GetNext();
        const StringTokenizer parts(pair, StringTokenizer::AnyOf{"=:"});
        const int length = parts.GetChunk(0).Length() + 1 + parts.GetChunk(1).Length();
        // Text without a separator was cut off the value before it.
        if (name.Empty() || length <= pair.Length())
            name = String(parts.GetChunk(0)).Trim();
        if (length != pair.Length() && !String(pair).Trim().Empty())
            return Refuse("Cannot read the value of " + name
                              + ". A value with ',', ':' or '=' needs double quotes: {" + name
                              + "=\"...\"}",
                          k_ExitFailure);
    }
    return std::nullopt;
}

/// Reads one object, as JSON or in the form of StringToOptions.
std::optional<Refusal> ReadObject(const String& text, OptionMap& values)
{
    if (const auto objects = JSONToOptions(text)) {
        if (objects->size() != 1)
            return Refuse(SFormat("Set takes one object, and got %zu", objects->size()),
                          k_ExitFailure);
        values = objects->front();
        return std::nullopt;
    }

    auto refusal = CheckObject(text);
    if (!refusal)
        values = StringToOptions(text);
    return refusal;
}

/// Such values are allowed: "Engine List -Raw NAME" prints them.
void WarnUnlessKnown(const String& name)
{
    if (name.Empty()
        || std::ranges::binary_search(Engine::CommonParameterNames(), name, String::ciless()))
        return;
    const String text = "Warning: '" + name + "' is not a setting of Engines";
    LogWarning(text);
    stdErr.PutLine(text);
}

bool IsIDOrFact(const String& name)
{
    return (name %= p_ID) || std::ranges::binary_search(k_EngineFacts, name, String::ciless());
}

}

std::optional<Refusal> ReadNothing(EngineRequest&)
{
    return std::nullopt;
}

std::optional<Refusal> ReadWord(EngineRequest& request)
{
    request.parameter = Word(request, 1);
    request.firstTarget = 2;
    return std::nullopt;
}

std::optional<Refusal> ReadPlaceholder(EngineRequest& request)
{
    ReadWord(request);
    if (request.commandLine.GetArgumentCount(" ") < 2)
        request.firstTarget = 1;
    return std::nullopt;
}

std::optional<Refusal> ReadProduct(EngineRequest& request)
{
    return Word(request, 1).Empty() ? Refusal() : ReadWord(request);
}

std::optional<Refusal> ReadCount(EngineRequest& request)
{
    // Otherwise the name of an Engine would count as 0, which means all or never.
    const String word = Word(request, 1);
    if (!word.RegexMatch(R"((?i)\s*\+?\d.*|all|none|no|off|never)"))
        return Refusal();
    request.parameter = SFormat("%d", word.Int());
    request.firstTarget = 2;
    return std::nullopt;
}

std::optional<Refusal> ReadStopFlag(EngineRequest& request)
{
    const bool given = IsFlagWord(Word(request, 1));
    request.parameter = given ? Word(request, 1) : String("0");
    request.firstTarget = given ? 2 : 1;
    request.needsWork = request.parameter.Bool();
    return std::nullopt;
}

std::optional<Refusal> ReadCommandOrFile(EngineRequest& request)
{
    ReadWord(request);

    // The service only gets words that are not a file in the user's working directory.
    const Path path = request.parameter;
    request.parameterIsFile = !request.inService && File::Exists(path) && !File::IsDirectory(path);
    if (request.parameterIsFile)
        request.parameter = ReadWholeFile(path);
    return std::nullopt;
}

std::optional<Refusal> ReadProductOption(EngineRequest& request)
{
    if (request.commandLine.GetArgumentCount(nullptr) < 4)
        return Refuse("Too few parameters provided for ProductOption command");

    request.parameter = Word(request, 1);
    request.optionName = Word(request, 2);
    request.optionValue = Word(request, 3);
    request.firstTarget = 4;
    return std::nullopt;
}

std::optional<Refusal> ReadSettingsFile(EngineRequest& request)
{
    ReadWord(request);
    request.parameterIsFile = true;
    try {
        request.settingsFile.Load(Path(request.parameter));
        if (!request.settingsFile.HasSection("Engine"))
            return Refuse("There is no section 'Engine' in " + request.parameter, k_ExitFailure);
        return std::nullopt;
    } catch (const Exception& e) {
        Refusal refusal = Refuse("Could not load INI file to copy from", k_ExitFailure);
        refusal.output += e.DisplayAsString() + "\n";
        return refusal;
    }
}

std::optional<Refusal> ReadValues(EngineRequest& request)
{
    request.setsDefaults = request.commandLine.GetArgument(" ", 1) %= "default";
    const int index = request.setsDefaults ? 2 : 1;
    request.firstTarget = index + 1;

    // The object is not kept as the parameter, which is logged: it can hold passwords.
    OptionMap values;
    if (auto refusal = ReadObject(request.commandLine.GetArgument(" ", index), values))
        return refusal;
    request.copiesEngine = values.contains(p_ID);
    for (const auto& [name, value] : values) {
        if (UID product; product.FromString(name)) {
            if (auto refusal = ReadObject(value, request.productOptions[product]))
                return refusal;
        } else if (!request.copiesEngine || !IsIDOrFact(name)) {
            WarnUnlessKnown(name);
            request.values.Set(name, value);
        }
    }
    return std::nullopt;
}

}
