#include "parameters.h"

#include <zelk/filestream.h>
#include <zelk/format.h>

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

std::optional<Refusal> ReadProduct(EngineRequest& request)
{
    return Word(request, 1).Empty() ? Refusal() : ReadWord(request);
}

std::optional<Refusal> ReadCount(EngineRequest& request)
{
    const int count = request.commandLine.GetArgument(nullptr, 1, -1);
    if (count < 0)
        return Refusal();
    request.parameter = SFormat("%d", count);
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
    for (const auto& [name, value] : StringToOptions(request.commandLine.GetArgument(" ", index))) {
        if (UID product; product.FromString(name))
            request.productOptions[product] = StringToOptions(value);
        else
            request.values.Set(name, value);
    }
    return std::nullopt;
}

}
