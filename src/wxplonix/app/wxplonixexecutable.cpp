#include "app/wxplonixexecutable.h"

#include <wx/app.h>

#include <wx/wxplonixdlg.h>
#include <zelk/log.h>

#include "base/closedwindow.h"

namespace plonix {
namespace {

void CloseMainWindow()
{
    wxWindow* window = wxTheApp->GetTopWindow();
    if (IsClosed(window))
        wxTheApp->ExitMainLoop();
    else
        window->Close();
}

}

bool wxPlonixExecutable::OnInterrupt()
{
    LogSystem("Notified of user request to log out or shut down the system");
    Signal(0);
    return true;
}

int wxPlonixExecutable::Signal(int level)
{
    const int previous = Executable::Signal(level);
    if (level == 0)
        wxTheApp->CallAfter([] { wxPlonixDlg::CloseAll(CloseMainWindow); });
    return previous;
}

}
