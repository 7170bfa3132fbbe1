#include <gtest/gtest.h>
#include <sys/mman.h>
#include <zelk/calltrace.h>
#include <zelk/exception.h>
#include <zelk/thread.h>

#include <csignal>
#include <fstream>
#include <functional>
#include <optional>

#include "support/application.h"

using namespace zelk;

namespace {

/// Keeps the compiler from optimising the fault away.
template <class T>
T Unknown(T value)
{
    volatile T hidden = value;
    return hidden;
}

void ReadBadAddress()
{
    _CallEntry here;
    Unknown(*Unknown(reinterpret_cast<int*>(0x1000)));
}

void WriteBadAddress()
{
    *Unknown(reinterpret_cast<int*>(0xBEEF)) = 1;
}

void ReadImpossibleAddress()
{
    Unknown(*Unknown(reinterpret_cast<int*>(0xFEEEFEEEFEEEFEEE)));
}

void DivideByZero()
{
    Unknown(1 / Unknown(0));
}

void IllegalInstruction()
{
    __builtin_trap();
}

void ReadPastEndOfFile()
{
    const int file = memfd_create("empty", 0);
    void* page = mmap(nullptr, 1, PROT_READ, MAP_SHARED, file, 0);
    Unknown(*static_cast<char*>(page));
}

struct Level {
    Level() { ++s_Count; }
    ~Level() { --s_Count; }
    static inline int s_Count = 0;
};

int FillStack(int depth)
{
    const Level level;
    volatile char frame[1000];
    frame[0] = 1;
    return depth == Unknown(-1) ? 0 : FillStack(depth + 1) + frame[0];
}

void FillStack()
{
    FillStack(0);
}

/// Calls a function on a zelk::Thread.
class Runner final : public Thread {
public:
    explicit Runner(const std::function<void()>& function) : Thread("Runner"), m_Function(function)
    {
        Start();
        WaitFor();
    }

private:
    bool Execute() override
    {
        m_Function();
        return false;
    }

    std::function<void()> m_Function;
};

void OnBothKindsOfThread(const std::function<void()>& function)
{
    {
        SCOPED_TRACE("on the main thread");
        function();
    }
    SCOPED_TRACE("on a library thread");
    Runner{function};
}

class FaultsTest : public testing::Test {
protected:
    void SetUp() override
    {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
        GTEST_SKIP() << "The sanitizer reports faults itself";
#endif
    }
};

std::optional<Exception> Catch(void (*function)())
{
    try {
        function();
    } catch (const Exception& e) {
        return e;
    }
    return std::nullopt;
}

}

TEST_F(FaultsTest, BecomeExceptions)
{
    struct Case {
        void (*fault)();
        int signal;
        const char* message;
        const char* details;
    };
    const Case cases[] = {
        {ReadBadAddress, SIGSEGV, "Access violation", "Reading 0x00001000"},
        {WriteBadAddress, SIGSEGV, "Access violation", "Writing 0x0000BEEF"},
        {ReadImpossibleAddress, SIGSEGV, "Access violation", "Reading 0xFFFFFFFF"},
        {DivideByZero, SIGFPE, "Divide by zero", ""},
        {IllegalInstruction, SIGILL, "Illegal instruction", ""},
        {ReadPastEndOfFile, SIGBUS, "In-Page Error",
         "The thread tried to access a page that was not present, and the system was unable to "
         "load the page. For example, this exception might occur if a network connection is lost "
         "while running a program over the network."},
        {FillStack, SIGSEGV, "Stack overflow", ""},
    };

    OnBothKindsOfThread([&] {
        for (int round = 0; round < 3; ++round) {
            for (const Case& c : cases) {
                SCOPED_TRACE(c.message);
                const std::optional<Exception> e = Catch(c.fault);
                ASSERT_TRUE(e);
                EXPECT_EQ(e->Module(), "System Exception");
                EXPECT_EQ(e->Error(), Err::SystemFault);
                EXPECT_EQ(e->Level(), LogLevel::FatalError);
                EXPECT_EQ(e->OSError(), c.signal);
                EXPECT_STREQ(e->Message().c_str(), c.message);
                EXPECT_STREQ(e->DebugMessage().c_str(), c.details);
                EXPECT_LE(Level::s_Count, 1) << "Only the innermost frame may skip its destructors";
                Level::s_Count = 0;
            }
        }
    });
}
