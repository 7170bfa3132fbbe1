#pragma once

#include <chrono>

#include <zelk/uid.h>

namespace plonix {
using namespace zelk;

/// False as soon as the connection is lost. Whatever is sent then waits for the next one.
bool HasConnection();

/// Asks the master for all data of the farm. Records that still exist stay the same objects, so
/// selections and open windows are kept; the others are removed when the answer has ended.
void RefreshData();
/// True from RefreshData until its answer has ended. Meanwhile the client lacks records that the
/// master's other messages refer to.
bool IsRefreshing();

/// Removes all data of the farm, for engine mode and at the end of the program.
void ClearFarmData();

// Nobody else may send a GetJobInfoMsg or a GetEngineInfoMsg: their answers are told apart by their
// order. Without a connection, these do nothing: a new connection asks for everything.

/// Requests a job with its running units.
void RequestJob(const UID& job);
void RequestJobHistory(const UID& job);
void RequestEngineHistory(const UID& engine);

/// What the master's messages say about the progress of a refresh.
namespace Refresh {

void OnConnected();
/// Called on the messenger's thread, because a new connection may follow before the GUI thread notices
/// the loss.
void OnConnectionLost();
void OnDisconnected(std::chrono::steady_clock::time_point now = std::chrono::steady_clock::now());
/// Returns true if a restriction has been lifted.
bool OnStartEngineInfo();
void OnEndEngineInfo();
void OnEndJobInfo();

}
}
