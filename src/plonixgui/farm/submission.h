#pragma once

#include <chrono>
#include <memory>

#include <zelk/uid.h>

namespace plonix {
using namespace zelk;

class Job;

/// Sends a new job to the master, and sends it again if the connection breaks before the master has
/// reported it. Later changes to the object are not sent. Throws if the job cannot be packed.
///
/// Edits of existing jobs use Messenger::Send.
void SubmitJob(const std::shared_ptr<Job>& job);

/// The submitted jobs that the master has not reported yet. For the GUI thread only.
class Submissions {
public:
    using Clock = std::chrono::steady_clock;

    Submissions() = delete;

    static void OnJobReported(const UID& job);
    /// Forgets the jobs that the master has had enough time to report: it has refused them.
    static void OnDisconnected(Clock::time_point now);
    /// Sends the remaining jobs again. Called when the master has reported all its jobs.
    static void Resend();
    static size_t Count();
    static void Clear();
};

}
