#pragma once

#include <deque>
#include <memory>

#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/threadpool.h>

namespace plonix {
using namespace zelk;

class Message;

using MessagePtr = std::shared_ptr<Message>;
using MessageQueue = std::deque<MessagePtr>;

/// Discards queued messages with a warning. Many are freed on the task pool, so that the caller is
/// not delayed.
template <class Entry>
void PurgeQueue(std::deque<Entry> queue)
{
    constexpr size_t k_BackgroundSize = 32;

    if (queue.empty())
        return;
    LogWarning(SFormat("--> ]======[ -->  MessageQueue:  purge %zu items", queue.size())
               + _GetCallStack());
    if (queue.size() >= k_BackgroundSize && ThreadPool::IsReady())
        ThreadPool::Enqueue([queue = std::move(queue)]() mutable { queue.clear(); },
                            "MessageQueuePurge");
}

}
