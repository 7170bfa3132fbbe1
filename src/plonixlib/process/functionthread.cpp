#include "process/functionthread.h"

namespace plonix {

namespace {

class FunctionThread : public Thread {
public:
    static std::shared_ptr<FunctionThread> Create(const String& name, std::function<void()> body)
    {
        return {new FunctionThread(name, std::move(body)), Retire};
    }

    std::shared_ptr<Thread> self; // set while the thread runs

private:
    FunctionThread(const String& name, std::function<void()> body)
        : Thread(name),
          m_Body(std::move(body))
    {
    }

    bool Execute() override
    {
        m_Body();
        return false;
    }

    void Cleanup() override
    {
        m_Body = nullptr;
        const std::shared_ptr<Thread> last = std::move(self);
    }

    std::function<void()> m_Body;
};

}

std::shared_ptr<Thread> StartFunctionThread(const String& name, std::function<void()> body)
{
    const auto thread = FunctionThread::Create(name, std::move(body));
    thread->self = thread;
    try {
        thread->Start();
    } catch (...) {
        thread->self.reset();
        throw;
    }
    return thread;
}

}
