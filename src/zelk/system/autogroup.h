#pragma once

namespace zelk {

/// Sets the nice value of the scheduler's autogroup for the session that `leader` leads. The kernel
/// divides CPU time among autogroups first, so the nice value of a process only matters within its
/// session. Does nothing on kernels without autogroups.
///
/// Never blocks. The kernel accepts ten changes a second from all unprivileged processes together;
/// a refused change is retried in the background until it succeeds or the leader exits.
void SetAutogroupNiceness(int leader, int niceness);

}
