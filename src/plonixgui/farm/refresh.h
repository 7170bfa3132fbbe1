#pragma once

#include <zelk/uid.h>

namespace plonix {
using namespace zelk;

/// Asks the master for all data of the farm. Records that still exist stay the same objects, so
/// selections and open windows are kept; the others are removed when the answer has ended.
void RefreshData();
/// True from RefreshData until the last answer has ended.
bool IsRefreshing();

/// Removes all data of the farm, for engine mode and at the end of the program.
void ClearFarmData();

/// Requests a job with its running units and its history, or only the history. Nobody else may send
/// a GetJobInfoMsg or a GetEngineInfoMsg: the answers are recognised by their order.
void RequestJob(const UID& job);
void RequestJobHistory(const UID& job);
void RequestEngineHistory(const UID& engine);

}
