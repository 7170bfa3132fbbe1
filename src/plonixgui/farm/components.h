#pragma once

#include <memory>
#include <optional>

#include <zelk/string.h>

namespace zelk {
class CommandLine;
}

namespace plonix {
using namespace zelk;

class MasterDefaultStartupMsg;

/// Decides which programs of this machine run with the client.
class LocalComponents {
public:
    LocalComponents() = delete;

    /// Starts or stops a program: as the command line says, or else the user's options, the master's
    /// request, the stored defaults. Ignores unknown indexes and the client itself.
    static void Start(int index, std::optional<int> masterRequest = {});
    /// Starts a program that the user asks for. Neither the options nor the master stop it before
    /// the client ends. Throws a ProcessException on failure.
    static void StartForUser(int index);
    /// Decides about each program. `onlyTools` leaves out the master and the worker.
    static void StartAll(bool onlyTools);
    /// Stops a program if the user or the master wants it to end with the client.
    static void Stop(int index);
    static void StopAll();

    /// Applies and stores which programs the master wants to run or not.
    static void SetMasterRequest(const std::shared_ptr<MasterDefaultStartupMsg>& request);
    /// The master's last request, or null.
    static std::shared_ptr<MasterDefaultStartupMsg> GetMasterRequest();
};

/// Guesses from a computer's name whether it is a render node without a user.
bool LooksLikeRenderNode(const String& computerName);

}
