#include "actionqueue.h"

#include <zelk/log.h>
#include <zelk/process.h>
#include <zelk/trigger.h>

namespace plonix {

ActionQueue& ActionQueue::Instance()
{
    static ActionQueue& s_Queue = *new ActionQueue;
    return s_Queue;
}

void ActionQueue::WaitForEnd(Process& process) const
{
    // The timeout only limits how late the end of the program is noticed.
    while (!m_Closing && !process.WaitForActivity(std::chrono::milliseconds(100)).exited) {}
}

void ActionQueue::Close(Timeout timeout)
{
    m_Closing = true;
    Trigger done;
    Add([done]() mutable { done.Signal(); });
    if (!done.Wait(timeout))
        LogWarning("Some actions of notifications were not completed");
}

}
