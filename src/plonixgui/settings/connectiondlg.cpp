#include "settings/connectiondlg.h"

#include <algorithm>

#include <wx/choicebk.h>
#include <wx/intl.h>
#include <wx/msgdlg.h>
#include <wx/sizer.h>

#include <plonix/communicationoptions.h>
#include <plonix/plonixapp.h>
#include <wx/wxplonixmessagebox.h>
#include <wx/wxppanel.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>
#include <zelk/log.h>
#include <zelk/optionsfile.h>

namespace plonix {
namespace {

constexpr const char* o_ConnectionDlg = "ConnectionDlg";
constexpr const char* o_SelectedPage = "SelectedPage";

constexpr const char* k_MachineFile = "Connection.ini";

Path MachineFile()
{
    return File::GetAppDir() / k_MachineFile;
}

/// Returns an empty string unless the text is a port.
String ParsePort(String text)
{
    text.Trim();
    const bool isNumber = !text.Empty()
        && std::ranges::all_of(std::string_view(text), [](char c) { return c >= '0' && c <= '9'; });
    const uint64 port = isNumber ? text.Uint64() : 0;
    return port > 0 && port <= 65535 ? String(std::to_string(port)) : String();
}

void SetOption(IniFile& file, const char* section, const char* key, const String& value)
{
    if (value.Empty())
        file.ClearKey(section, key);
    else
        file.SetValue(section, key, value);
}

}

ConnectionDlg::ConnectionDlg(wxWindow* parent, bool machinePages)
    : wxPlonixDlg(parent, _("Configure Connection"), "ConnectionDlg", /*modal=*/true),
      m_Book(new wxChoicebook(this, wxID_ANY))
{
    OptionsFile& options = PlonixApp::GetOptions();
    AddPage(_("GUI Only (not Engine or Master)"),
            {_("Set in "), "PlonixGui.ini", _(" for "), _("current user")},
            {_("Use this to change just how PlonixGui\nlocates the Master for you"),
             _("This affects the GUI only. The Engine and\nother components will not use these "
               "settings."),
             _("Separate multiple host names with spaces.")});
    m_Forms[0].AddText(_("Host:"), options.GetValue(o_Communication, o_Master, String()),
                       [&options](String value) {
                           LogSystem("Set Master Hosts option to: " + value);
                           SetOption(options, o_Communication, o_Master, value.Trim());
                       });
    AddPort(m_Forms[0], ParsePort(options.GetValue(o_Communication, o_MasterPort, String())),
            [&options](const String& port) {
                LogSystem("Set Master Port option to: " + port);
                SetOption(options, o_Communication, o_MasterPort, port);
            });

    if (machinePages) {
        m_Machine = m_Before = ReadMachineFile();
        AddPage(_("Connection for this machine"),
                {_("Set in "), k_MachineFile, _(" in "), _("binary folder")},
                {_("Use this to change how all Plonix\ncomponents that use this binary folder\n"
                   "find the Master, including the Engine"),
                 _("You must have access to write to the Plonix folder."),
                 _("Separate multiple host names with spaces.")});
        m_Forms[1].AddText(_("Host:"), m_Machine.hosts,
                           [this](String value) { m_Machine.hosts = value.Trim(); });
        AddPort(m_Forms[1], m_Machine.port, [this](const String& port) { m_Machine.port = port; });
        AddPage(_("Client listening network"),
                {_("Set in "), k_MachineFile, _(" in "), _("binary folder")},
                {_("Use this to change which network all Plonix\nclient components that use this "
                   "binary folder\nwill use for communication")});
        m_Forms[2].AddText(_("Interface:"), m_Machine.interface,
                           [this](String value) { m_Machine.interface = value.Trim(); });
    }

    const int page = options.GetValue(o_ConnectionDlg, o_SelectedPage, 1);
    if (page >= 0 && page < static_cast<int>(m_Book->GetPageCount()))
        m_Book->SetSelection(page);
    m_Book->Bind(wxEVT_CHOICEBOOK_PAGE_CHANGED, [this](wxBookCtrlEvent& event) {
        event.Skip();
        PlonixApp::GetOptions().SetValue(o_ConnectionDlg, o_SelectedPage, m_Book->GetSelection());
    });
    wxBoxSizer* const sizer = StartControls();
    sizer->Add(m_Book, wxSizerFlags(1).Expand().Border());
    sizer->Add(NewStatic(_("Changes apply the next time a program connects.\nPress F8 in the main "
                           "window to connect PlonixGui again.")),
               wxSizerFlags().Border());
    AddButtons(sizer);
}

void ConnectionDlg::AddPage(const wxString& title, const vector<wxString>& source,
                            const vector<wxString>& text)
{
    auto* const page = new wxpPanel(m_Book);
    auto* const line = new wxBoxSizer(wxHORIZONTAL);
    for (size_t i = 0; i < source.size(); i++) {
        line->Add(NewStatic(source[i], /*bold=*/i % 2 == 1, /*italic=*/false, /*sizeChange=*/0,
                            /*style=*/0, page));
    }
    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(line, wxSizerFlags().Border(wxTOP | wxBOTTOM));
    for (const wxString& paragraph : text)
        sizer->Add(NewStatic(paragraph, page), wxSizerFlags().Border(wxBOTTOM));
    sizer->Add(m_Forms.emplace_back(page).GetSizer(), wxSizerFlags().Expand());
    page->SetSizer(sizer);
    m_Book->AddPage(page, title);
}

/// An empty port means the default.
void ConnectionDlg::AddPort(OptionForm& form, const String& port,
                            std::function<void(const String&)> store)
{
    form.AddText(
        _("Port:"), port, [store](const String& value) { store(ParsePort(value)); }, /*style=*/0,
        [](String value) { return value.Trim().Empty() || !ParsePort(value).Empty(); });
}

/// A single address can contain its port.
ConnectionDlg::Connection ConnectionDlg::ReadMachineFile()
{
    IniFile file;
    try {
        file.Load(MachineFile());
    } catch (const Exception&) {
        return {}; // usually there is none
    }
    Connection connection{.hosts = file.GetValue("Master", "Peer", String()),
                          .port = file.GetValue("Master", "Port", String()),
                          .interface = file.GetValue("Local", "Peer", String())};
    const int colon = connection.hosts.Find(":");
    if (connection.port.Empty() && colon >= 0 && connection.hosts.Find(" ") < 0) {
        connection.port = connection.hosts.Mid(colon + 1);
        connection.hosts = connection.hosts.Left(colon);
    }
    return connection;
}

/// Keeps the other keys of the file.
bool ConnectionDlg::SaveMachineFile()
{
    const Path path = MachineFile();
    try {
        IniFile file;
        if (File::Exists(path))
            file.Load(path);
        LogSystem("Set Connection.ini Master Hosts to: " + m_Machine.hosts);
        SetOption(file, "Master", "Peer", m_Machine.hosts);
        LogSystem("Set Connection.ini Master Port to: " + m_Machine.port);
        SetOption(file, "Master", "Port", m_Machine.port);
        LogSystem("Set Connection.ini Client interface to: " + m_Machine.interface);
        SetOption(file, "Local", "Peer", m_Machine.interface);
        const unsigned own = file.HasSection("Master") + file.HasSection("Local");
        const bool empty = file.GetSection("Master").empty() && file.GetSection("Local").empty()
            && file.SectionCount() <= own;
        if (empty)
            File::Delete(path);
        else
            file.Save(path);
        return true;
    } catch (const Exception& e) {
        LogWarning("Failed to update Connection.ini");
        wxMessageBox(_("Unable to update Connection.ini file:\n") + ToWx(path + "\n" + ReasonOf(e)),
                     wxASCII_STR(wxMessageBoxCaptionStr), wxOK, this);
        return false;
    }
}

bool ConnectionDlg::Validate()
{
    vector<wxString> unusable;
    for (size_t page = 0; page < m_Forms.size(); page++) {
        for (const wxString& name : m_Forms[page].GetUnusable())
            unusable.push_back(m_Book->GetPageText(page) + " - " + name);
    }
    return ConfirmUnusable(this, unusable);
}

bool ConnectionDlg::TransferDataFromWindow()
{
    m_Machine = m_Before; // without the edits of an earlier attempt
    for (size_t page = 1; page < m_Forms.size(); page++)
        m_Forms[page].Save();
    if (m_Machine != m_Before && !SaveMachineFile())
        return false;

    const OptionsFile::PauseAutoWrite pause(PlonixApp::GetOptions());
    m_Forms[0].Save();
    return true;
}

}
