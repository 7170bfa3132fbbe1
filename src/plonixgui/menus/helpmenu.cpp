#include "menus/helpmenu.h"

#include <wx/intl.h>
#include <wx/utils.h>

#include <wx/windowhelpers.h>
#include <wx/wxplonixframe.h>
#include <wx/wxplonixmessagebox.h>
#include <wx/wxpstring.h>
#include <zelk/file.h>

#include "menus/aboutdlg.h"

namespace plonix {
namespace {

Path DocsFolder()
{
    return File::GetAppDir() / "Docs";
}

/// Opens the document `text` if the installation has no such manual.
void ShowManual(const char* name, const char* text = nullptr)
{
    Path manual = DocsFolder() / name;
    if (text && !File::Exists(manual))
        manual = DocsFolder() / text;
    // The toolkit also reports success for a missing file.
    if (!File::Exists(manual) || !wxLaunchDefaultApplication(ToWx(manual))) {
        wxPlonixMessageBox(_("Unable to dispaly manual. Please check the Docs folder for the '")
                               + name + _("' file."),
                           "View Manual");
    }
}

void BrowseDocs(int)
{
    wxExploreFolder(DocsFolder());
}

void ShowAbout(int)
{
    AboutDlg(wxPlonixFrame::s_Frame).ShowModal();
}

constexpr MenuRow k_Rows[] = {
    {.id = k_UserManual,
     .label = wxTRANSLATE("&User Manual"),
     .handler = [](int) { ShowManual("User Manual.pdf", "client.md"); }},
    {.id = k_AdministratorManual,
     .label = wxTRANSLATE("&Administrator Manual"),
     .handler = [](int) { ShowManual("Administrator Manual.pdf", "administration.md"); }},
    {.id = k_AfterEffectsManual,
     .label = wxTRANSLATE("Using Plonix with &After Effects"),
     .handler = [](int) { ShowManual("Using Plonix with After Effects.pdf"); }},
    {.id = k_PythonManual, .label = wxTRANSLATE("&Python"), .handler = BrowseDocs},
    k_Separator,
    {.id = k_BrowseDocs, .label = wxTRANSLATE("Browse the Docs folder"), .handler = BrowseDocs},
    k_Separator,
    {.id = wxID_ABOUT,
     .label = wxTRANSLATE("&About PlonixGUI"),
     .help = wxTRANSLATE("Displays program information about PlonixGUI"),
     .handler = ShowAbout},
};

}

std::span<const MenuRow> GetHelpMenu()
{
    return k_Rows;
}

}
