#pragma once

#include <plonix/engine.h>

namespace plonix {

/// Returns the labelled report on one engine, which ends with an empty line.
String EngineReport(const Engine& engine, const Time& now);

}
