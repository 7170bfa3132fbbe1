#pragma once

namespace plonix {

/// What kind of program a client is. The numbers are sent to the master.
enum ClientTypeCode : int {
    k_MasterClient = 0, ///< A master that mirrors another.
    k_EngineClient = 1, ///< Receives no help texts and no startup settings.
    k_OrdinaryClient = 2,
    k_MinimalClient = 3 ///< Receives none of the default messages that follow the products.
};

}
