#pragma once

#include <exception>

#include <zelk/string.h>
#include <zelk/time.h>

namespace zelk {

/// The severity of a log line. Smaller values are more severe.
enum class LogLevel : signed char {
    Unchanged = -2, // as an argument: keep the current level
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

/// Zelk's error numbers. The range 0x20000000 to 0x200000FF is reserved for them.
namespace Err {
enum Number : int {
    SystemFault = 0x20000001, // a hardware fault, such as a bad address or a division by zero
    NotAllocated = 0x20000002,
    WrongState = 0x20000003, // the operation is not allowed in the object's current state
    BadArgument = 0x20000004,
    OutOfRange = 0x20000005,
    NotCreated = 0x20000006,
    NotOpened = 0x20000008,
    TimedOut = 0x20000009,
    ReadFailed = 0x2000000A,
    WriteFailed = 0x2000000B,
    NotRemoved = 0x2000000C,
    PollFailed = 0x2000000D,
    CallFailed = 0x2000000E, // a system call failed
    WaitForSelf = 0x20000010,
    BadPosition = 0x20000011,
    TooLarge = 0x20000012,
    EndOfStream = 0x20000013,
    AlreadyExists = 0x20000014,
    NotFound = 0x20000015
};
}

/// Pass this as `osError` to use the calling thread's `errno`.
inline constexpr int k_LastOSError = -1;

/// The base class of all Plonix exceptions. Records the error with its origin, severity, time,
/// thread and call trace.
///
/// Throw one with the static Throw of its class, which logs it first, and catch it as `const
/// Exception&`. Construction is expensive, so report expected outcomes as return values.
///
/// Not thread-safe, except that const methods may be called concurrently.
class Exception : public std::exception {
public:
    /// Creates an exception with error -1 and empty strings.
    Exception();
    /// An empty `debugMessage` defaults to the OS description of `osError`.
    Exception(const String& module, const String& method, int error, const String& message,
              int osError = 0, const String& debugMessage = String::Null,
              LogLevel level = LogLevel::Error);

    [[noreturn]] static void Throw(const String& module, const String& method, int error,
                                   const String& message, int osError = 0,
                                   const String& debugMessage = String::Null,
                                   LogLevel level = LogLevel::Error);

    /// Writes the exception to the global log at its level. Never throws.
    static void Log(const Exception& e) noexcept;

    /// Call this in a `catch (...)` block. Passes the active exception to `handle` as a `const
    /// Exception*`. Any other std::exception is converted, with what() as its message; all other
    /// types are passed as null.
    template <class Handler>
    static auto Current(Handler&& handle);

    /// Returns the description of an `errno` value, or an empty string for an unknown value.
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

    /// Stores the calling thread's `errno` in the exception.
    virtual void GetOSError();
    /// Clears the calling thread's `errno`. The stored value does not change.
    virtual void ResetOSError();

    virtual String DisplayAsString() const;
    virtual String DisplayAsHtml() const;

protected:
    /// Implements Throw for derived classes.
    template <class E>
    [[noreturn]] static void LogAndThrow(const E& e)
    {
        Log(e);
        throw e;
    }

    /// The kind of object that a derived exception refers to.
    enum About { k_Nothing, k_File, k_Peer };

    /// Format an exception that refers to `subject`, a file path or a peer address.
    String TextAbout(About kind, const String& subject) const;
    String HtmlAbout(About kind, const String& subject) const;

private:
    int m_OSError; // declared first, so that errno is read before anything changes it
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
