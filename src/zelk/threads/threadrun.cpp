#include "threads/threadrun.h"

#include <sys/prctl.h>

#include <zelk/executable.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "app/faults.h"

namespace zelk {

void ThreadRun::Main()
{
    Enter();
    FaultStack faultStack;
    prctl(PR_SET_NAME, name.c_str()); // for debuggers; truncated to 15 characters

    if (previous)
        previous->ended.Wait();
    previous.reset();
    // This run may delete the object, so wait until Start has released its lock.
    std::unique_lock(object.load()->m_RunLock).unlock();

    if (!Startup())
        object.load()->Signal(0);
    while (level > 0)
        ExecuteOnce();
    Finish();
}

bool ThreadRun::Startup()
{
    Thread* thread = object;
    try {
        thread->StartingSignal.Emit(thread);
        const bool succeeded = thread->Startup();
        thread->StartedSignal.Emit(thread);

        std::lock_guard guard(thread->m_RunLock);
        startedUp = true;
        thread->m_StartedUp.notify_all();
        return succeeded;
    } catch (...) {
        Exception::Current([this](const Exception* e) { Dump(e, "in Startup"); });
        Executable::SetThreadException(object);
        return false;
    }
}

void ThreadRun::ExecuteOnce()
{
    Thread* thread = object;
    try {
        thread->ExecuteSignal.Emit(thread);
        if (!thread->Execute())
            thread->Signal(0);
    } catch (...) {
        if (!Exception::Current([this](const Exception* e) { return HandleException(e); }))
            thread->Signal(0);
    }
}

bool ThreadRun::HandleException(const Exception* e)
{
    if (!LibStatic::IsLibStarted())
        return false;

    Thread* thread = object;
    try {
        thread->ExceptionSignal.Emit(thread);
        if (thread->OnException(e))
            return true;
        if (thread->m_DumpOnFailure)
            Dump(e, "while Running");
        if (!e)
            Executable::SetThreadException(object);
    } catch (...) {
        Exception::Current([this](const Exception* second) {
            Dump(second, "handling an exception while Running");
        });
        Executable::SetThreadException(object);
    }
    return false;
}

void ThreadRun::Finish()
{
    Thread* thread = object;
    const auto deleteAtEnd = thread->m_DeleteAtEnd;
    try {
        thread->StoppingSignal.Emit(thread);
        // Copy the signal, because the owner may destroy the object once Cleanup starts.
        const Thread::ThreadSignal stopped = thread->StoppedSignal;
        thread->Cleanup();
        stopped.Emit(nullptr);
    } catch (...) {
        Exception::Current([this](const Exception* e) {
            if (e) {
                LogWarning("Caught exception in Thread Cleanup");
                return;
            }
            LogFatal("Caught unknown exception in Thread Cleanup");
            Dump(nullptr, "in Cleanup");
            Executable::SetThreadException(Thread::CurrentThread());
        });
    }
    if (*deleteAtEnd && IsLatestRun())
        Thread::Retire(thread);
}

/// Returns false if the object has been restarted.
bool ThreadRun::IsLatestRun() const
{
    Thread* thread = object;
    std::lock_guard guard(thread->m_RunLock);
    return thread->m_Run.get() == this;
}

void ThreadRun::Dump(const Exception* e, const String& context) const
{
    LogError("Thread " + name + " terminating abnormally because of exception " + context);
    if (e)
        LogError(e->DisplayAsString());

    String html = SFormat("<h1>Caught %sexception %s</h1>\r\n"
                          "Thread <b>%s</b> Thread ID <b>%lu</b>\r\n",
                          e ? "" : "UNKNOWN ", context.c_str(),
                          name.Empty() ? "UNKNOWN" : name.c_str(), Thread::CurrentThreadID());
    if (e)
        html += "<p><hr><p>" + e->DisplayAsHtml() + "\r\n";
    Log::DumpAll(html);
}

}
