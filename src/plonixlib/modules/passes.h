#pragma once

#include <plonix/repeatmergejob.h>

#include "modules/moduleloader.h"

/// What the renderers that merge repeated passes have in common.
namespace plonix {

class PassJob : public RepeatMerge::Job {
protected:
    /// Returns the expanded value without its quotes.
    Path GetParameterPath(const char* parameter) const;
    /// Sets `executable` to the program that `parameter` names, and returns it as the start of a
    /// command line.
    String StartCommand(const char* parameter, Path& executable) const;
};

/// The flags of a setting that an engine can have as an option.
inline constexpr int k_PassOption = Parameter::Advanced | Parameter::Engine
    | Parameter::NoParamDefault | Parameter::JobParameter | Parameter::Option;

/// Returns the separator that a renderer's own parameters start with.
constexpr ParameterRow PassOptionsRow(const char* name)
{
    return {.name = name,
            .type = Parameter::Separator,
            .flags = k_PassOption,
            .help = "Settings specific to how Plonix starts and runs the render process"};
}

struct PassProduct {
    ProductIdentity identity;
    const char* executable;
    const char* mergeExecutable;
    std::span<const ParameterRow> leadingRows; // before the standard ones
    std::span<const ParameterRow> trailingRows = {};
    std::span<const ParameterChange> changes;

    std::shared_ptr<Product> Build(const ProductSection& section) const;
};

/// Names the job after its scene. If the scene is numbered with four digits, sets the range to that
/// number and its neighbours. If there are any, replaces the number with a reference to the frame.
void AutoDetectPasses(const UID& type, const String& changed, OptionMap& values);

}
