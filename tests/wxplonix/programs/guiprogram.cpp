#include <wx/menu.h>
#include <wx/msgdlg.h>

#include <wx/wxplonixapp.h>
#include <wx/wxplonixdlg.h>
#include <wx/wxplonixframe.h>
#include <zelk/console.h>

using namespace plonix;

namespace {

class ModalDialog : public wxPlonixDlg {
public:
    explicit ModalDialog(wxWindow* parent) : wxPlonixDlg(parent, "Modal", "", /*modal=*/true)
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
            ModalDialog dialog(this);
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
        if (commandLine.HasSwitch("Throw")) {
            window->CallAfter([] { throw std::runtime_error("from a queued event"); });
            window->Bind(wxEVT_PAINT, [](wxPaintEvent&) { throw std::runtime_error("from GTK"); });
        }
        return true;
    }
};

}

int main(int argc, char** argv)
{
    RunGraphicalProgram(argc, argv, "A test program\n",
                        []() -> wxPlonixApp* { return new GuiProgram; });
}
