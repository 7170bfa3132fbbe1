#include "app/faults.h"

#include <dlfcn.h>
#include <link.h>
#include <pthread.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <ucontext.h>
#include <unistd.h>
#include <unwind.h>

#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <exception>
#include <string_view>
#include <thread>
#include <utility>

#include <zelk/exception.h>
#include <zelk/executable.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/thread.h>

#include "report/loggingthread.h"

// The processor's refusal reaches a thread as a signal, in the middle of an instruction. The handler
// throws from there: the unwinder knows how to step over a signal's frame, and in our code any
// instruction that reads or writes may throw (-fnon-call-exceptions).
//
// In other code that isn't so. malloc, for one, would keep its lock, and the next thread that needs
// memory would wait for ever. Then another thread writes what it can, and the program ends.
//
// A full stack needs two things more. The function that found no room has hardly begun, and the
// compiler doesn't expect it to throw there: its caller does, at the call. And the destructors that
// run while the exception passes need room: each thread has a reserve that is closed until then.

namespace zelk {
namespace {

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool k_SanitizerReports = true;
#else
constexpr bool k_SanitizerReports = false;
#endif

constexpr size_t k_FaultStackSize = 256 * 1024;
constexpr size_t k_StackReserve = 128 * 1024;

struct FaultText {
    int signal;
    int code; // 0 for all others
    const char* message;
};

constexpr FaultText k_FaultTexts[] = {
    {SIGSEGV, 0, "Access violation"},
    {SIGBUS, BUS_ADRERR, "In-Page Error"},
    {SIGILL, ILL_PRVOPC, "Privileged instruction"},
    {SIGILL, ILL_PRVREG, "Privileged instruction"},
    {SIGILL, 0, "Illegal instruction"},
    {SIGFPE, FPE_INTDIV, "Divide by zero"},
    {SIGFPE, FPE_FLTDIV, "Divide by zero"},
};

/// What a signal tells about the instruction that made it.
class Fault {
public:
    Fault(const siginfo_t& signal, const gregset_t& registers)
        : m_Signal(signal),
          m_Registers(registers)
    {
    }

    int Signal() const { return m_Signal.si_signo; }
    /// The same signals can come from other processes.
    bool IsReal() const { return m_Signal.si_code > 0; }
    void* Instruction() const { return reinterpret_cast<void*>(m_Registers[REG_RIP]); }

    /// Only the end of the stack lies so near to its top and can't be used.
    bool IsStackFull() const
    {
        constexpr long long k_LargeFrame = 64 * 1024;
        return Signal() == SIGSEGV && std::llabs(Address() - m_Registers[REG_RSP]) < k_LargeFrame;
    }

    Exception MakeException() const
    {
        Exception e("System Exception", String::Null, Err::SystemFault, Message(), 0, Details(),
                    LogLevel::FatalError);
        // Given to the constructor, it would bring the text of the system error of that number.
        errno = Signal();
        e.GetOSError();
        return e;
    }

private:
    long long Address() const
    {
        // The processor doesn't tell an address that can't be one.
        return m_Signal.si_code == SI_KERNEL ? -1 : reinterpret_cast<long long>(m_Signal.si_addr);
    }

    const char* Message() const
    {
        if (IsStackFull())
            return "Stack overflow";
        for (const FaultText& text : k_FaultTexts) {
            if (text.signal == Signal() && (!text.code || text.code == m_Signal.si_code))
                return text.message;
        }
        return "System generated exception";
    }

    String Details() const
    {
        constexpr long long k_ByWriting = 2;
        if (Signal() == SIGSEGV && !IsStackFull())
            return SFormat("%s 0x%08X", m_Registers[REG_ERR] & k_ByWriting ? "Writing" : "Reading",
                           static_cast<unsigned>(Address()));
        if (Signal() == SIGBUS)
            return "The thread tried to access a page that was not present, and the system was "
                   "unable to load the page. For example, this exception might occur if a network "
                   "connection is lost while running a program over the network.";
        return String::Null;
    }

    const siginfo_t& m_Signal;
    const gregset_t& m_Registers;
};

// Whose code it was

std::string_view FileNameOf(std::string_view library)
{
    return library.substr(library.rfind('/') + 1);
}

/// Whether a loaded program or library was linked to `library`.
bool IsLinkedTo(const link_map& file, const link_map& library)
{
    const char* texts = nullptr;
    for (const ElfW(Dyn)* entry = file.l_ld; entry->d_tag != DT_NULL; ++entry) {
        if (entry->d_tag == DT_STRTAB)
            texts = reinterpret_cast<const char*>(entry->d_un.d_ptr);
    }
    for (const ElfW(Dyn)* entry = file.l_ld; entry->d_tag != DT_NULL; ++entry) {
        if (entry->d_tag == DT_NEEDED
            && FileNameOf(texts + entry->d_un.d_val) == FileNameOf(library.l_name))
            return true;
    }
    return false;
}

/// Ours are this library and whatever was linked to it.
bool IsOurCode(void* instruction)
{
    dl_find_object there;
    dl_find_object here;
    if (_dl_find_object(instruction, &there) != 0
        || _dl_find_object(reinterpret_cast<void*>(&IsOurCode), &here) != 0)
        return false;
    return there.dlfo_link_map == here.dlfo_link_map
        || IsLinkedTo(*there.dlfo_link_map, *here.dlfo_link_map);
}

// A full stack

/// Finds the call that led to the function which `registers` show, and puts them back to it.
class ReturnToCall {
public:
    explicit ReturnToCall(gregset_t& registers)
        : m_Registers(registers),
          m_Function(registers[REG_RIP])
    {
        _Unwind_Backtrace([](_Unwind_Context* frame,
                             void* self) { return static_cast<ReturnToCall*>(self)->Visit(frame); },
                          this);
    }

private:
    _Unwind_Reason_Code Visit(_Unwind_Context* frame)
    {
        const auto instruction = static_cast<greg_t>(_Unwind_GetIP(frame));
        if (!m_Found) {
            m_Found = instruction == m_Function;
            return _URC_NO_REASON;
        }

        // What a function leaves as it was, with the unwinder's numbers.
        constexpr std::pair<int, int> k_Kept[] = {{REG_RBX, 3},  {REG_RBP, 6},  {REG_R12, 12},
                                                  {REG_R13, 13}, {REG_R14, 14}, {REG_R15, 15}};
        for (const auto& [ours, theirs] : k_Kept)
            m_Registers[ours] = static_cast<greg_t>(_Unwind_GetGR(frame, theirs));
        m_Registers[REG_RSP] = static_cast<greg_t>(_Unwind_GetCFA(frame));
        m_Registers[REG_RIP] = instruction - 1; // in the call, not behind it
        return _URC_END_OF_STACK;
    }

    gregset_t& m_Registers;
    const greg_t m_Function;
    bool m_Found = false;
};

/// The calling thread's reserve while it is open.
constinit thread_local void* t_OpenReserve = nullptr;

void OpenStackReserve()
{
    // The main thread's stack grows up to a limit.
    if (getpid() == gettid()) {
        rlimit stack{};
        getrlimit(RLIMIT_STACK, &stack);
        stack.rlim_cur += k_StackReserve;
        setrlimit(RLIMIT_STACK, &stack);
        return;
    }

    pthread_attr_t thread;
    void* end = nullptr;
    size_t size = 0;
    size_t guard = 0;
    pthread_getattr_np(pthread_self(), &thread);
    pthread_attr_getstack(&thread, &end, &size);
    pthread_attr_getguardsize(&thread, &guard);
    pthread_attr_destroy(&thread);

    // Not every library's threads have one. The last page stays closed: behind it lies a neighbour.
    void* reserve = static_cast<char*>(end) - k_StackReserve;
    if (guard > k_StackReserve && mprotect(reserve, k_StackReserve, PROT_READ | PROT_WRITE) == 0)
        t_OpenReserve = reserve;
}

/// Thrown for a full stack. Once it has been handled the reserve closes.
class StackOverflow final : public Exception {
public:
    explicit StackOverflow(const Exception& e) : Exception(e) {}
    ~StackOverflow() override
    {
        if (void* reserve = std::exchange(t_OpenReserve, nullptr))
            mprotect(reserve, k_StackReserve, PROT_NONE);
    }
};

// The end of the program

[[noreturn]] void EndBySignal(int number)
{
    _LoggingThread::Flush();
    signal(number, SIG_DFL);
    raise(number);
    _exit(128 + number);
}

struct Crash {
    const Fault& fault;
    const int thread;
};

constinit std::atomic<const Crash*> s_Crash = nullptr;

/// The crashed thread may hold the heap's lock, and can't write its own report.
void WaitForCrash()
{
    s_Crash.wait(nullptr);
    const Crash& crash = *s_Crash;
    LogFatal("Unhandled system exception!");
    LogFatal("It happened in thread " + Thread::GetThreadName(crash.thread));
    Exception::Log(crash.fault.MakeException());
    Log::DumpAll("Unhandled exception");
    EndBySignal(crash.fault.Signal());
}

[[noreturn]] void LeaveToReporter(const Fault& fault)
{
    LimitReport();
    const Crash crash{fault, gettid()};
    const Crash* none = nullptr;
    s_Crash.compare_exchange_strong(none, &crash);
    s_Crash.notify_all();
    for (;;)
        pause();
}

void OnFault(int, siginfo_t* signal, void* thread)
{
    gregset_t& registers = static_cast<ucontext_t*>(thread)->uc_mcontext.gregs;
    const Fault fault(*signal, registers);
    if (!fault.IsReal() || !IsOurCode(fault.Instruction()))
        LeaveToReporter(fault);

    const Exception e = fault.MakeException();
    Exception::Log(e);
    if (!fault.IsStackFull())
        throw e;

    OpenStackReserve();
    ReturnToCall{registers};
    throw StackOverflow(e);
}

/// Nobody catches an exception, or it would leave a function that promised to throw none.
[[noreturn]] void OnTerminate()
{
    LimitReport();
    if (std::current_exception()) {
        Exception::Current([](const Exception* e) {
            LogFatal("Unhandled exception! " + (e ? e->DisplayAsString() : String("Unknown")));
            Log::DumpAll("Unhandled exception");
        });
    } else {
        LogFatal("A Pure virtual method was called.\n\tAn unhandled exception, maybe?");
        Log::DumpAll("<h1>Pure virtual method called!</h1>");
    }
    EndBySignal(SIGABRT);
}

}

void LimitReport(int exitCode)
{
    constexpr unsigned k_Seconds = 10;
    Executable::Fail(exitCode);
    signal(SIGALRM, SIG_DFL);
    alarm(k_Seconds);
}

void InstallFaultHandler()
{
    std::set_terminate(OnTerminate);
    if (k_SanitizerReports)
        return;

    std::thread(WaitForCrash).detach();

    pthread_attr_t threads;
    pthread_getattr_default_np(&threads);
    pthread_attr_setguardsize(&threads, k_StackReserve + sysconf(_SC_PAGESIZE));
    pthread_setattr_default_np(&threads);
    pthread_attr_destroy(&threads);

    new FaultStack; // the main thread's
    struct sigaction action {};
    action.sa_sigaction = OnFault;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER; // it never returns
    // A foreign library aborts when it finds its data broken, as malloc does.
    for (int number : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT})
        sigaction(number, &action, nullptr);
}

FaultStack::FaultStack() : m_Memory(new char[k_FaultStackSize])
{
    const stack_t stack{m_Memory.get(), 0, k_FaultStackSize};
    sigaltstack(&stack, &m_Before);
}

FaultStack::~FaultStack()
{
    sigaltstack(&m_Before, nullptr);
}

}
