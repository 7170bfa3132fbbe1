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

// A hardware fault raises a signal on the faulting thread, and the handler throws from there. This
// works because the unwinder can step through signal frames and our code is compiled with
// -fnon-call-exceptions.
//
// Third-party code is not. Unwinding through malloc, for example, would leave its lock held and
// deadlock the next allocation. For such faults another thread writes a crash report and ends the
// program.
//
// A stack overflow needs two more steps. The fault occurs in a function's prologue, where the
// compiler does not expect an exception, so we throw from the call site instead. Destructors also
// need stack space during unwinding, so each thread has a reserve that is inaccessible until then.

namespace zelk {
namespace {

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool k_SanitizerReports = true;
#else
constexpr bool k_SanitizerReports = false;
#endif

constexpr size_t k_FaultStackSize = 256 * 1024;
constexpr size_t k_StackReserve = 128 * 1024;

struct FaultMessage {
    int signal;
    int code; // si_code; 0 matches any
    const char* message;
};

constexpr FaultMessage k_FaultMessages[] = {
    {SIGSEGV, 0, "Access violation"},
    {SIGBUS, BUS_ADRERR, "In-Page Error"},
    {SIGILL, ILL_PRVOPC, "Privileged instruction"},
    {SIGILL, ILL_PRVREG, "Privileged instruction"},
    {SIGILL, 0, "Illegal instruction"},
    {SIGFPE, FPE_INTDIV, "Divide by zero"},
    {SIGFPE, FPE_FLTDIV, "Divide by zero"},
};

/// Interprets the signal information and registers of a fault.
class Fault {
public:
    Fault(const siginfo_t& signal, const gregset_t& registers)
        : m_Signal(signal),
          m_Registers(registers)
    {
    }

    int Signal() const { return m_Signal.si_signo; }
    /// Returns false if the signal was sent by a process, as with kill or abort.
    bool IsHardwareFault() const { return m_Signal.si_code > 0; }
    void* Instruction() const { return reinterpret_cast<void*>(m_Registers[REG_RIP]); }

    /// An inaccessible address this close to the stack pointer can only be the stack's guard area.
    bool IsStackOverflow() const
    {
        constexpr long long k_LargeFrame = 64 * 1024;
        return Signal() == SIGSEGV && std::llabs(Address() - m_Registers[REG_RSP]) < k_LargeFrame;
    }

    Exception MakeException() const
    {
        Exception e("System Exception", String::Null, Err::SystemFault, Message(), 0, Details(),
                    LogLevel::FatalError);
        // Passing the signal number to the constructor would add the description of that errno.
        errno = Signal();
        e.GetOSError();
        return e;
    }

private:
    long long Address() const
    {
        // The CPU does not report a non-canonical address.
        return m_Signal.si_code == SI_KERNEL ? -1 : reinterpret_cast<long long>(m_Signal.si_addr);
    }

    const char* Message() const
    {
        if (IsStackOverflow())
            return "Stack overflow";
        for (const FaultMessage& text : k_FaultMessages) {
            if (text.signal == Signal() && (!text.code || text.code == m_Signal.si_code))
                return text.message;
        }
        return "System generated exception";
    }

    String Details() const
    {
        constexpr long long k_WriteAccess = 2;
        if (Signal() == SIGSEGV && !IsStackOverflow())
            return SFormat("%s 0x%08X",
                           m_Registers[REG_ERR] & k_WriteAccess ? "Writing" : "Reading",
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

// Finding out which module faulted

std::string_view FileNameOf(std::string_view library)
{
    return library.substr(library.rfind('/') + 1);
}

/// Returns whether the loaded module `file` lists `library` as a direct dependency.
bool IsLinkedTo(const link_map& file, const link_map& library)
{
    const char* stringTable = nullptr;
    for (const ElfW(Dyn)* entry = file.l_ld; entry->d_tag != DT_NULL; ++entry) {
        if (entry->d_tag == DT_STRTAB)
            stringTable = reinterpret_cast<const char*>(entry->d_un.d_ptr);
    }
    for (const ElfW(Dyn)* entry = file.l_ld; entry->d_tag != DT_NULL; ++entry) {
        if (entry->d_tag == DT_NEEDED
            && FileNameOf(stringTable + entry->d_un.d_val) == FileNameOf(library.l_name))
            return true;
    }
    return false;
}

/// Our code is this library and every module that links to it directly.
bool IsOurCode(void* instruction)
{
    dl_find_object faulting;
    dl_find_object zelk;
    if (_dl_find_object(instruction, &faulting) != 0
        || _dl_find_object(reinterpret_cast<void*>(&IsOurCode), &zelk) != 0)
        return false;
    return faulting.dlfo_link_map == zelk.dlfo_link_map
        || IsLinkedTo(*faulting.dlfo_link_map, *zelk.dlfo_link_map);
}

// Stack overflow

/// Rewinds `registers` from the faulting function to its call site in the caller.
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

        // The callee-saved registers and their DWARF numbers.
        constexpr std::pair<int, int> k_CalleeSaved[] = {
            {REG_RBX, 3}, {REG_RBP, 6}, {REG_R12, 12}, {REG_R13, 13}, {REG_R14, 14}, {REG_R15, 15}};
        for (const auto& [index, dwarfNumber] : k_CalleeSaved)
            m_Registers[index] = static_cast<greg_t>(_Unwind_GetGR(frame, dwarfNumber));
        m_Registers[REG_RSP] = static_cast<greg_t>(_Unwind_GetCFA(frame));
        m_Registers[REG_RIP] = instruction - 1; // inside the call instruction, not after it
        return _URC_END_OF_STACK;
    }

    gregset_t& m_Registers;
    const greg_t m_Function;
    bool m_Found = false;
};

/// The calling thread's stack reserve while it is accessible; otherwise null.
constinit thread_local void* t_OpenReserve = nullptr;

void OpenStackReserve()
{
    // The main thread's stack grows on demand, so raising its limit is enough.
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

    // Threads of other libraries may have no reserve. The last guard page stays protected, because
    // another mapping may follow it.
    void* reserve = static_cast<char*>(end) - k_StackReserve;
    if (guard > k_StackReserve && mprotect(reserve, k_StackReserve, PROT_READ | PROT_WRITE) == 0)
        t_OpenReserve = reserve;
}

/// Thrown on stack overflow. Protects the stack reserve again once it has been handled.
class StackOverflow final : public Exception {
public:
    explicit StackOverflow(const Exception& e) : Exception(e) {}
    ~StackOverflow() override
    {
        if (void* reserve = std::exchange(t_OpenReserve, nullptr))
            mprotect(reserve, k_StackReserve, PROT_NONE);
    }
};

// Fatal errors

[[noreturn]] void ExitWithSignal(int number)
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

/// Runs on a dedicated thread, because the crashed thread may hold the heap's lock and cannot
/// safely write the report itself.
void WaitForCrash()
{
    s_Crash.wait(nullptr);
    const Crash& crash = *s_Crash;
    LogFatal("Unhandled system exception!");
    LogFatal("It happened in thread " + Thread::GetThreadName(crash.thread));
    Exception::Log(crash.fault.MakeException());
    Log::DumpAll("Unhandled exception");
    ExitWithSignal(crash.fault.Signal());
}

[[noreturn]] void HandOverToCrashReporter(const Fault& fault)
{
    StartReportWatchdog();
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
    if (!fault.IsHardwareFault() || !IsOurCode(fault.Instruction()))
        HandOverToCrashReporter(fault);

    const Exception e = fault.MakeException();
    Exception::Log(e);
    if (!fault.IsStackOverflow())
        throw e;

    OpenStackReserve();
    ReturnToCall{registers};
    throw StackOverflow(e);
}

/// Handles an uncaught exception, a noexcept violation or a pure virtual call.
[[noreturn]] void OnTerminate()
{
    StartReportWatchdog();
    if (std::current_exception()) {
        Exception::Current([](const Exception* e) {
            LogFatal("Unhandled exception! " + (e ? e->DisplayAsString() : String("Unknown")));
            Log::DumpAll("Unhandled exception");
        });
    } else {
        LogFatal("A Pure virtual method was called.\n\tAn unhandled exception, maybe?");
        Log::DumpAll("<h1>Pure virtual method called!</h1>");
    }
    ExitWithSignal(SIGABRT);
}

}

void StartReportWatchdog(int exitCode)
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

    new FaultStack; // for the main thread; never freed
    struct sigaction action{};
    action.sa_sigaction = OnFault;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER; // the handler never returns
    // SIGABRT is included because libraries such as malloc abort when they detect corruption.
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
