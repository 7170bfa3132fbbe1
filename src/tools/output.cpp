#include "tools/output.h"

#include <zelk/console.h>

namespace plonix {

void Print(const String& text)
{
    stdOut.Put(text);
}

void PrintLine(const String& text)
{
    Print(text + "\n");
}

void TryPrintLine(const String& text)
{
    TryPrint(text + "\n");
}

String ReasonFor(const Exception& e)
{
    return e.OSError() ? Exception::TranslateOSError(e.OSError()) : e.Message();
}

const char* const k_CommonSwitchesUsage =
    R"(-ConnectTimeout <float>      If no connection is established after the specified
                             number of seconds, the program will automatically
                             exit. (Default is 0.0 - never)

-LogDisplayLevel <int>       Debug logging display level: 0 - 6. (Default 0)

-LogFileLevel <int>          Debug logging file level: 0 - 6 (Default 5)

-LogFolder <logFolderBase>   Override machine log folder

-Master <address:port>       Override Master address and port

-MasterPort <port>           Override Master port only

)";

}
