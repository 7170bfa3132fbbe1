#pragma once

// The names of the get handlers that format an engine's values for display.
namespace plonix {

inline constexpr const char* k_MemoryHandler = "Memory Formater";
inline constexpr const char* k_VersionHandler = "Plonix Version Formatter";
inline constexpr const char* k_ProductsHandler = "Engine::Products";
inline constexpr const char* k_PoolsHandler = "Engine::Pools";

}
