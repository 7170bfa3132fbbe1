#include "process/functionthread.h"

namespace plonix {

namespace {

class FunctionThread : public Thread {
public:
    FunctionThread(const String& name, std::function<void()> body)
        : Thread(name),
          m_Body(std::move(body))
    {
    }

    std::shared_ptr<Thread> self; // set while the thread runs

private:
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
    const auto thread = std::make_shared<FunctionThread>(name, std::move(body));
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
