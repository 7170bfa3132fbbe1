#pragma once

#include <zelk/uid.h>

/// The built-in job types.
namespace plonix {

using namespace zelk;

inline constexpr UID k_GenericScriptType("2c0ad30d-5432-44f3-8ab9-5d09d08e2955");
inline constexpr UID k_FileTransferType("3e732d37-a865-45f3-b2b2-3624db07ce2d");
inline constexpr UID k_TestSequenceType("6d173da9-5d9e-4943-b51b-79d0c22f1881");
inline constexpr UID k_TestSlicesType("fa6e1357-eb9c-43fe-88f4-f6db893516f9");
inline constexpr UID k_TestMergeType("4d6ab430-5deb-4271-9048-50792c5e62ce");

// The parameters of a file transfer.
inline constexpr const char* p_Source = "Source";
inline constexpr const char* p_Target = "Target";
inline constexpr const char* p_ServerID = "ServerID";
inline constexpr const char* p_Operation = "Operation";
inline constexpr const char* p_Overwrite = "Overwrite";

/// Registers the job classes of all modules with the job factory. Runs on PlonixAppStartupEvt, so
/// only code without an application object needs to call it.
void InstallJobClasses();

}
