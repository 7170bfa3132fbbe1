#pragma once

/// The keys and defaults of the master's options that other programs know too.
namespace plonix {

// Sections
inline constexpr const char* o_Distribution = "Distribution";
inline constexpr const char* o_Limit = "Limit";
inline constexpr const char* o_Restrictions = "Restrictions";
inline constexpr const char* o_Setup = "Setup";

/// The limits on running work per user, in the section "Distribution".
inline constexpr const char* o_UserLimits = "UserLimits";

/// The age in days at which workers delete captured output; 0 means never.
inline constexpr const char* o_OutputFileCleanup = "OutputFileCleanup";
inline constexpr unsigned int o_OutputFileCleanupDefault = 30;

}
