#pragma once

namespace plonix {

/// Describes the switches that the master and the worker have in common.
extern const char* const k_ClientSwitchesUsage;
extern const char* const k_ServiceSwitchesUsage;

}
