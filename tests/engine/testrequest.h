#pragma once

#include <gmock/gmock.h>
#include <support/application.h>
#include <support/print.h>

#include "commands.h"

namespace test {

using namespace plonix;

using Words = vector<const char*>;

inline CommandLine EngineCommandLine(Words words)
{
    words.insert(words.begin(), "Engine");
    return CommandLine(static_cast<int>(words.size()), words.data());
}

/// Throws if the words are refused.
inline EngineRequest Parsed(const Words& words)
{
    EngineRequest request;
    if (const auto refusal = DetermineCommand(EngineCommandLine(words), request))
        throw std::runtime_error("Refused: " + std::string(refusal->output));
    return request;
}

/// Returns an online engine with 8 cores.
inline KnownEngine Node(const String& name, const OptionMap& values = {})
{
    KnownEngine engine;
    engine.record.SetID(UID(/*generate=*/true));
    engine.record.SetName(name);
    engine.record.SetStatus(Engine::k_Online);
    engine.record.SetMaxCores(8);
    for (const auto& [key, value] : values)
        engine.record.Set(key, value);
    return engine;
}

inline Path NewFile(const std::string& contents)
{
    const Path path = File::GetTempDir() / UID(/*generate=*/true).ToString();
    std::ofstream(path.c_str()) << contents;
    return path;
}

}
