#pragma once

#include "request.h"

/// The readers of the words between a command and its targets. Each takes them from
/// `request.commandLine`, stores them in the request and sets `request.firstTarget`.
namespace plonix {

std::optional<Refusal> ReadNothing(EngineRequest& request);
/// A missing word is an empty string.
std::optional<Refusal> ReadWord(EngineRequest& request);
/// A word that is not used. It can be missing, also before switches.
std::optional<Refusal> ReadPlaceholder(EngineRequest& request);
std::optional<Refusal> ReadProduct(EngineRequest& request);
/// A number that is not negative. A word that is not a number counts as 0.
std::optional<Refusal> ReadCount(EngineRequest& request);
/// An optional word such as "yes" or "off": whether to stop the running work.
std::optional<Refusal> ReadStopFlag(EngineRequest& request);
std::optional<Refusal> ReadCommandOrFile(EngineRequest& request);
std::optional<Refusal> ReadProductOption(EngineRequest& request);
std::optional<Refusal> ReadSettingsFile(EngineRequest& request);
/// An object of values, after an optional "Default".
std::optional<Refusal> ReadValues(EngineRequest& request);

}
