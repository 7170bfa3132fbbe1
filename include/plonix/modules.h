#pragma once

#include <zelk/uid.h>

/// The built-in job types.
namespace plonix {

using namespace zelk;

inline constexpr UID k_GenericScriptType("2c0ad30d-5432-44f3-8ab9-5d09d08e2955");
inline constexpr UID k_TestSequenceType("6d173da9-5d9e-4943-b51b-79d0c22f1881");
inline constexpr UID k_TestSlicesType("fa6e1357-eb9c-43fe-88f4-f6db893516f9");
inline constexpr UID k_TestMergeType("4d6ab430-5deb-4271-9048-50792c5e62ce");

/// Registers the job classes of all modules with the job factory. Runs on PlonixAppStartupEvt, so
/// only code without an application object needs to call it.
void InstallJobClasses();

}
