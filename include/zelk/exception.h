#pragma once

#include <exception>

#include <zelk/string.h>
#include <zelk/time.h>

namespace zelk {

/// How grave an item of a log is; smaller is graver.
enum class LogLevel : signed char {
    Unchanged = -2, // as an argument: keep the level that there is
    Nothing = -1, // as a log's level: write nothing
    FatalError = 0,
    Error = 1,
    System = 2,
    Warning = 3,
    Status = 4,
    Info = 5,
    Debug = 6,
    Excessive = 7
};

/// The library's error numbers. Programs use numbers of their own outside 0x20000000 to
/// 0x200000FF.
namespace Err {
enum Number : int {
    SystemFault = 0x20000001, // the processor refused: a bad address, a division by zero
    NotAllocated = 0x20000002,
    WrongState = 0x20000003, // the object can't do this now
    BadArgument = 0x20000004,
    OutOfRange = 0x20000005,
    NotCreated = 0x20000006,
    NotOpened = 0x20000008,
    TimedOut = 0x20000009,
    ReadFailed = 0x2000000A,
    WriteFailed = 0x2000000B,
    NotRemoved = 0x2000000C,
    PollFailed = 0x2000000D,
    CallFailed = 0x2000000E, // a system call
    WaitForSelf = 0x20000010,
    BadPosition = 0x20000011,
    TooLarge = 0x20000012,
    EndOfStream = 0x20000013,
    AlreadyExists = 0x20000014,
    NotFound = 0x20000015
};
}

/// As an operating-system error: take the calling thread's last one.
inline constexpr int k_LastOSError = -1;

/// Every failure that the system reports: where, what, how grave, when, on which thread and under
/// which calls.
///
/// Failures are thrown with a class's Throw, which writes them to the global log first, and caught
/// as `const Exception&`. Making one reads the thread's name and call trace: expected outcomes are
/// results, not exceptions.
class Exception : public std::exception {
public:
    /// Error -1 and no text.
    Exception();
    /// Without a debug message the system's text for `osError` stands in.
    Exception(const String& module, const String& method, int error, const String& message,
              int osError = 0, const String& debugMessage = String::Null,
              LogLevel level = LogLevel::Error);

    [[noreturn]] static void Throw(const String& module, const String& method, int error,
                                   const String& message, int osError = 0,
                                   const String& debugMessage = String::Null,
                                   LogLevel level = LogLevel::Error);

    /// Writes the exception to the global log at its level. Never throws.
    static void Log(const Exception& e) noexcept;

    /// For a catch (...) block: calls `handle` with the exception that is being handled as a
    /// `const Exception*`. Another std::exception comes as an Exception with its text as message,
    /// anything else as null.
    template <class Handler>
    static auto Current(Handler&& handle);

    /// The system's text for one of its error numbers; empty when there is none.
    static String TranslateOSError(int error);

    const char* what() const noexcept override { return m_Message.c_str(); }

    const String& Module() const { return m_Module; }
    const String& Method() const { return m_Method; }
    int Error() const { return m_Error; }
    const String& Message() const { return m_Message; }
    int OSError() const { return m_OSError; }
    const String& DebugMessage() const { return m_DebugMessage; }
    LogLevel Level() const { return m_Level; }
    const Time& When() const { return m_When; }
    uint64 ThreadID() const { return m_ThreadID; }
    const String& ThreadName() const { return m_ThreadName; }
    const String& Callstack() const { return m_Callstack; }

    /// Takes the calling thread's last system error into the exception.
    virtual void GetOSError();
    /// Clears the calling thread's last system error; the exception keeps its own.
    virtual void ResetOSError();

    virtual String DisplayAsString() const;
    virtual String DisplayAsHtml() const;

protected:
    /// What each class's Throw does: log it, throw it.
    template <class E>
    [[noreturn]] static void LogAndThrow(const E& e)
    {
        Log(e);
        throw e;
    }

    /// What a derived class's exceptions are about.
    enum About { k_Nothing, k_File, k_Peer };

    /// The display forms of an exception about `subject`: a file's path, a peer's address.
    String TextAbout(About kind, const String& subject) const;
    String HtmlAbout(About kind, const String& subject) const;

private:
    int m_OSError; // first: nothing may run before it is read
    int m_Error;
    LogLevel m_Level;
    String m_Module;
    String m_Method;
    String m_Message;
    String m_DebugMessage;
    Time m_When;
    uint64 m_ThreadID;
    String m_ThreadName;
    String m_Callstack;
};

template <class Handler>
auto Exception::Current(Handler&& handle)
{
    try {
        throw;
    } catch (const Exception& e) {
        return handle(&e);
    } catch (const std::exception& e) {
        const Exception translated("std::exception", String::Null, -1, e.what());
        return handle(&translated);
    } catch (...) {
        return handle(static_cast<const Exception*>(nullptr));
    }
}

}
