#include "app/startfailure.h"

#include <zelk/executable.h>
#include <zelk/format.h>
#include <zelk/log.h>

namespace zelk {

String ReportStartFailure(const char* what, const std::exception& e)
{
    constexpr const char* k_Text =
        "\n\n*****************************************************\n\n"
        "The %s failed to start.\n"
        "Please check the following log file for more information\n\n\t%s"
        "\n\nIf you continue to experience this problem,\n"
        "please send the Startup log file to Kestvale technical support\n\n"
        "*****************************************************\n\n";

    LogError(String("Startup failed: ") + e.what());
    const String text = SFormat(k_Text, what, Log::s_GlobalLog->Filename().c_str());
    LogFatal(text);

    const auto* failure = dynamic_cast<const Exception*>(&e);
    Executable::Fail(failure ? failure->OSError() : 0);
    return text;
}

}
