#pragma once

namespace zelk {

/// Writes a statistics report immediately and then every `interval` seconds, until program cleanup.
void StartStatisticsThread(float interval);

}
