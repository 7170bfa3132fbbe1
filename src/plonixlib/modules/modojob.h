#pragma once

#include <plonix/renderjob.h>

namespace plonix {

inline constexpr const char* p_RenderCommands = "RenderCommands";
inline constexpr const char* p_PassGroup = "PassGroup";
inline constexpr const char* p_RenderOutputPath = "RenderOutputPath";
inline constexpr const char* p_SliceName = "SliceName";

/// Both start Modo's command-line renderer, and then control it through its standard input.
std::shared_ptr<Job> CreateModoSequenceJob(const UID& type);
std::shared_ptr<Job> CreateModoSingleJob(const UID& type);

}
