#include "app/startfailure.h"

#include <cerrno>

#include <zelk/console.h>
#include <zelk/executable.h>
#include <zelk/file.h>
#include <zelk/format.h>
#include <zelk/log.h>

namespace zelk {

namespace {

String Explain(const std::exception& e)
{
    const auto* failure = dynamic_cast<const Exception*>(&e);
    if (!failure)
        return e.what();

    String text = failure->Message();
    if (const auto* file = dynamic_cast<const FileException*>(failure);
        file && !text.Contains(file->Filename()))
        text = file->Filename() + ": " + text;
    for (const String& detail :
         {failure->OSError() ? Exception::TranslateOSError(failure->OSError()) : String(),
          failure->DebugMessage()}) {
        if (!detail.Empty() && !text.Contains(detail))
            text += ": " + detail;
    }
    return text;
}

}

void ReportStartFailure(const char* what, const std::exception& e)
{
    constexpr const char* k_Text =
        "\n\n*****************************************************\n\n"
        "The %s failed to start.\n"
        "Please check the following log file for more information\n\n\t%s"
        "\n\nIf you continue to experience this problem,\n"
        "please send the Startup log file to Kestvale technical support\n\n"
        "*****************************************************\n\n";

    const auto* failure = dynamic_cast<const Exception*>(&e);
    Executable::Fail(failure ? failure->OSError() : 0);
    LogError(String("Startup failed: ") + e.what());
    ReportReason(e, SFormat(k_Text, what, Log::s_GlobalLog->Filename().c_str()));
}

void ReportReason(const std::exception& e, const String& heading)
{
    // Whoever has read enough closes the pipe, or the socket even with data unread.
    const auto* failure = dynamic_cast<const Exception*>(&e);
    const int error = failure ? failure->OSError() : 0;
    if ((error == EPIPE || error == ECONNRESET) && IsOutputPipeClosed())
        return;

    const String text = heading + Explain(e) + "\n";
    LogFatal(text);
    stdErr.Put(text);
}

}
