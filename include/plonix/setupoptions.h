#pragma once

/// The keys and defaults of the general options that both the master and the worker know.
namespace plonix {

inline constexpr const char* o_Setup = "Setup";

/// The age in days at which workers delete captured output; 0 means never.
inline constexpr const char* o_OutputFileCleanup = "OutputFileCleanup";
inline constexpr unsigned int o_OutputFileCleanupDefault = 30;

}
