#include "dispatch/commandthreads.h"

namespace plonix {
namespace {

bool HasEnded(const std::future<bool>& result)
{
    return result.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
}

}

std::optional<bool> CommandThreads::Run(const UID& job, std::function<bool()> task,
                                        TimePoint deadline)
{
    std::future<bool> result = std::async(std::launch::async, std::move(task));
    if (result.wait_until(deadline) == std::future_status::ready)
        return result.get();
    m_Results[job] = std::move(result);
    return std::nullopt;
}

bool CommandThreads::IsRunning(const UID& job) const
{
    const auto result = m_Results.find(job);
    return result != m_Results.end() && !HasEnded(result->second);
}

void CommandThreads::ForgetEnded()
{
    std::erase_if(m_Results, [](const auto& result) { return HasEnded(result.second); });
}

}
