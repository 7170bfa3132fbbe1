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

void ShowManual(const char* name)
{
    const Path manual = DocsFolder() / name;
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

constexpr MenuRow k_Separator{.kind = MenuRow::Separator};

constexpr MenuRow k_Rows[] = {
    {.id = 14108,
     .label = wxTRANSLATE("&User Manual"),
     .handler = [](int) { ShowManual("User Manual.pdf"); }},
    {.id = 14109,
     .label = wxTRANSLATE("&Administrator Manual"),
     .handler = [](int) { ShowManual("Administrator Manual.pdf"); }},
    {.id = 14111,
     .label = wxTRANSLATE("Using Plonix with &After Effects"),
     .handler = [](int) { ShowManual("Using Plonix with After Effects.pdf"); }},
    {.id = 14113, .label = wxTRANSLATE("&Python"), .handler = BrowseDocs},
    k_Separator,
    {.id = 14114, .label = wxTRANSLATE("Browse the Docs folder"), .handler = BrowseDocs},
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
