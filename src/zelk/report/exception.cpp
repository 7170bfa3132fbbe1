#include <zelk/exception.h>

#include <cerrno>
#include <cstring>
#include <utility>

#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/thread.h>

namespace zelk {
namespace {

/// Requests the last socket error, which on Linux is also errno.
constexpr int k_LastSocketError = -2;

int TakeOSError(int given)
{
    return given == k_LastOSError || given == k_LastSocketError ? std::exchange(errno, 0) : given;
}

/// Prevents recursion: an exception that is thrown while another is being logged is not logged.
constinit thread_local bool t_LoggingException = false;

}

Exception::Exception() : Exception(String::Null, String::Null, -1, String::Null) {}

Exception::Exception(const String& module, const String& method, int error, const String& message,
                     int osError, const String& debugMessage, LogLevel level)
    : m_OSError(TakeOSError(osError)),
      m_Error(error),
      m_Level(level),
      m_Module(module),
      m_Method(method),
      m_Message(message),
      m_DebugMessage(debugMessage),
      m_When(Time::CurrentTime()),
      m_ThreadID(Thread::CurrentThreadID()),
      m_ThreadName(Thread::CurrentThreadName()),
      m_Callstack(_GetCallStack())
{
    if (m_DebugMessage.Empty() && m_OSError != 0)
        m_DebugMessage = TranslateOSError(m_OSError);
}

void Exception::Throw(const String& module, const String& method, int error, const String& message,
                      int osError, const String& debugMessage, LogLevel level)
{
    LogAndThrow(Exception(module, method, error, message, osError, debugMessage, level));
}

void Exception::Log(const Exception& e) noexcept
{
    if (t_LoggingException)
        return;

    t_LoggingException = true;
    try {
        GlobalLog(e.Level(), String("Exception:\r\n\r\n") + e.DisplayAsString());
        if (e.Error() == Err::SystemFault)
            Log::DumpAll("Throwing system exception!");
    } catch (...) {
        // A failure to log must not replace the exception that is being thrown.
    }
    t_LoggingException = false;
}

String Exception::TranslateOSError(int error)
{
    return strerrordesc_np(error);
}

void Exception::GetOSError()
{
    m_OSError = errno;
}

void Exception::ResetOSError()
{
    errno = 0;
}

String Exception::DisplayAsString() const
{
    return TextAbout(k_Nothing, String::Null);
}

String Exception::DisplayAsHtml() const
{
    return HtmlAbout(k_Nothing, String::Null);
}

// People search logs and reports for these exact formats, so the small differences between the
// kinds must be preserved.

String Exception::TextAbout(About kind, const String& subject) const
{
    const bool file = kind == k_File;
    const char* lineEnd = file ? "\n" : k_NL;

    String text = m_Module;
    if (file || !m_Method.Empty())
        text += " Error in " + m_Method;
    text += m_When.Format(file ? " at %y/%m/%d %H:%M:%S.%F" : " at %y/%m/%d %H:%M:%S:%F");
    if (file)
        text += "\n\tFile: " + subject;
    text += lineEnd;

    text += SFormat(file ? "\tError 0x%08X (OS Error %d): " : "\tError 0x%08X (OS Error 0x%08X): ",
                    m_Error, m_OSError);
    text += m_Message + lineEnd + "\t";
    if (!m_DebugMessage.Empty())
        text += m_DebugMessage + lineEnd + "\t";

    text += SFormat(file ? "Thread <%04llx>: " : "Thread <%llu>: ", m_ThreadID);
    text += m_ThreadName + lineEnd + "\tCall Stack:" + lineEnd + m_Callstack;
    if (kind == k_Peer)
        text += "\n\tConnected to: " + subject;
    return text;
}

String Exception::HtmlAbout(About kind, const String& subject) const
{
    String html = "<table bgcolor=\"#ffa0a0\" border=1 cellpadding=5 cellspacing=0>\r\n";
    html += "<tr><td colspan=2><b>" + m_Module;
    if (kind != k_Nothing || !m_Method.Empty())
        html += "::" + m_Method;
    html += "</b></td></tr>\r\n";

    if (kind == k_File)
        html += "<tr><td colspan=2><tt>" + subject + "</tt></td></tr>\r\n";
    html += "<tr><td colspan=2><font size=-1>" + m_When.Format() + "</font></tr></td>\r\n";
    if (kind == k_Peer)
        html += "<tr><td colspan=2>Connected to <b>" + subject + "</b></td></tr>\r\n";

    html += "<tr><td><font size=-1>Error number</font></td><td><font size=-1><b><tt>";
    html += SFormat("0x%08X", m_Error);
    html += kind == k_Nothing ? "</tt></b></font></td></tr>\r\n" : "</b></font></td></tr>\r\n";
    html += "<tr><td colspan=2><font size=-1>" + m_Message + "</font></td></tr>\r\n";

    html += "<tr><td><font size=-2>OS Error</font></td><td><font size=-2><b><tt>";
    html += SFormat(kind == k_Nothing ? "0x%08X</tt>" : "%d", m_OSError);
    html += "</font></b></td></tr>";
    html += "<tr><td colspan=2><font size=-1>" + m_DebugMessage + "</font></td></tr>\r\n";

    html += "<tr><td><font size=-2><tt><b>" + SFormat("%04llx", m_ThreadID)
        + "</b></tt></font></td><td><font size=-2><b>" + m_ThreadName + "</b></font></td></tr>\r\n";
    html += "<tr><td><font size=-1><b>Call Stack:</b></font></td><td><font size=-1>";
    html += String(m_Callstack).Replace("\n", "<br>\r\n");
    html += "</font></td></tr>\r\n</table>\r\n";
    return html;
}

}
