#include <thread>

#include <wx/app.h>

#include <wx/runlater.h>
#include <wx/windowhelpers.h>
#include <wx/wxplonixmessagebox.h>
#include <wx/wxpstring.h>
#include <zelk/file.h>
#include <zelk/log.h>
#include <zelk/process.h>

namespace plonix {
namespace {

/// Returns an error message, or an empty string on success.
String Explore(const Path& path)
{
    const Path local = path.TranslateToLocal();
    Path folder = File::IsDirectory(local) ? local : local.Branch();
    if (!File::IsDirectory(folder)) {
        return "Cannot explore to path that does not exist:\n\n" + local
            + (local == path ? String() : "\noriginally: " + path);
    }

    folder = folder.MakeAbsolute();
    LogDebug("Browsing to folder: " + folder);
    try {
        Process(/*options=*/0).Start({"xdg-open", folder});
        return {};
    } catch (const Exception&) {
        return "Cannot open the folder:\n\n" + folder
            + "\n\nThe program xdg-open could not be started. It is in the package xdg-utils.";
    }
}

}

void wxExploreFolder(const Path& path)
{
    // A file server that does not respond would block the windows.
    std::thread([path, window = WindowRef(wxTheApp->GetTopWindow())] {
        const String problem = Explore(path);
        if (!problem.Empty())
            CallInWindow(window, [=] { wxPlonixMessageBox(ToWx(problem), "ExploreFolder"); });
    }).detach();
}

}
