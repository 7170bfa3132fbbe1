#include <wx/menu.h>
#include <wx/msgdlg.h>

#include <wx/wxplonixapp.h>
#include <wx/wxplonixdlg.h>
#include <wx/wxplonixframe.h>
#include <wx/wxpstring.h>
#include <zelk/console.h>

using namespace plonix;

namespace {

class Dialog : public wxPlonixDlg {
public:
    Dialog(wxWindow* parent, bool modal) : wxPlonixDlg(parent, "Dialog", "", modal)
    {
        AddButtons(StartControls());
    }
};

/// Prints what happens to it. A closed main window ends the program.
class MainWindow : public wxPlonixFrame {
public:
    MainWindow() : wxPlonixFrame("Main window") {}
    ~MainWindow() override { stdOut.PutLine("main window destroyed"); }

    /// Opens a dialog, a box of the toolkit over it, and a context menu over both.
    void OpenEverything()
    {
        CallAfter([this] {
            Dialog dialog(this, /*modal=*/true);
            dialog.CallAfter([&] {
                dialog.CallAfter([&] { ShowMenu(dialog); });
                wxMessageBox("Box", "Box", wxYES_NO, &dialog);
                stdOut.PutLine("box closed");
            });
            stdOut.PutLine("dialog returned " + std::to_string(dialog.ShowModal()));
        });
    }

private:
    static void ShowMenu(wxWindow& window)
    {
        wxMenu menu;
        menu.Append(wxID_ANY, "Item");
        menu.Bind(wxEVT_MENU_OPEN, [](wxMenuEvent&) { stdOut.PutLine("ready"); });
        window.PopupMenu(&menu);
        stdOut.PutLine("menu closed");
    }
};

class GuiProgram : public wxPlonixApp {
public:
    bool Startup(CommandLine& commandLine) override
    {
        if (!wxPlonixApp::Startup(commandLine))
            return false;
        if (commandLine.HasSwitch("FailToStart")) {
            stdOut.PutLine("failing");
            return false;
        }

        auto* window = new MainWindow;
        window->Show();
        if (commandLine.HasSwitch("OpenEverything"))
            window->OpenEverything();
        else
            window->CallAfter([] { stdOut.PutLine("ready"); });
        if (commandLine.HasSwitch("FailRequest"))
            FailRequestAbove(*new Dialog(window, /*modal=*/false));
        if (commandLine.HasSwitch("Throw")) {
            window->CallAfter([] { throw std::runtime_error("from a queued event"); });
            window->Bind(wxEVT_PAINT, [](wxPaintEvent&) { throw std::runtime_error("from GTK"); });
        }
        return true;
    }

private:
    /// Lets the master refuse a request once the user works in the dialog.
    void FailRequestAbove(Dialog& dialog)
    {
        GetOptions().SetValue("Confirm", "RequestFailed",
                              true); // an answer from an earlier version
        dialog.Bind(wxEVT_ACTIVATE, [this](wxActivateEvent& event) {
            event.Skip();
            if (!event.GetActive() || std::exchange(m_HasFailed, true))
                return;
            RequestHasFailed("reason");
            CallAfter([] {
                const wxWindow* const box = wxTopLevelWindows.GetLast()->GetData();
                stdOut.PutLine("The box belongs to: " + FromWx(box->GetParent()->GetLabel()));
            });
        });
        dialog.Show();
    }

    bool m_HasFailed = false;
};

}

int main(int argc, char** argv)
{
    RunGraphicalProgram(argc, argv, "A test program\n",
                        []() -> wxPlonixApp* { return new GuiProgram; });
}
