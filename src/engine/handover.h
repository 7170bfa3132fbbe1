#pragma once

#include "request.h"

/// How the console program hands a request to the engine control service on its machine.
namespace plonix {

inline constexpr const char* k_EngineServicePipe = "EngineService";

/// Returns the line for the service, or nothing if the service would not do the same with it as the
/// console program.
std::optional<String> LineForService(const EngineRequest& request);

/// The service's view of a line.
CommandLine SplitServiceLine(const String& line);

/// Returns the line without the values that could be passwords.
String PrintableServiceLine(const String& line);

/// Returns false if the console program must carry out the request itself. The service does not
/// answer, so true says nothing about the result.
[[nodiscard]] bool HandToService(const EngineRequest& request);

}
