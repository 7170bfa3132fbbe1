#pragma once

namespace zelk {

/// Writes a statistics report now and then every `interval` seconds, until the program ends.
void StartStatisticsThread(float interval);

}
