#include <wx/openwindows.h>

#include <wx/app.h>
#include <wx/control.h>
#include <wx/display.h>
#include <wx/menu.h>
#include <wx/toplevel.h>
#include <wx/weakref.h>

#include <wx/wxpstring.h>

#include "base/closedwindow.h"

namespace plonix {
namespace {

enum CommandID {
    k_MainWindow = 24000,
    k_FirstWindow = 24001,
    k_LastWindow = 24100,
    k_CloseAll = 24101,
    k_CollectAll = 24102
};

/// Returns free text as a menu label. A tab would start the column of keyboard shortcuts.
wxString MenuLabel(wxString text)
{
    text.Replace("\t", " ");
    return wxControl::EscapeMnemonics(text);
}

void PlaceOverMainWindow(wxWindow* window)
{
    const wxWindow* main = wxTheApp->GetTopWindow();
    const wxRect area = wxDisplay(main).GetClientArea();
    wxSize size = window->GetSize();
    size.IncTo(main->GetSize() / 2);

    window->Freeze();
    window->SetSize(wxRect(size).CentreIn(area));
    if (window->IsShown()) // raising a hidden window would show it
        window->Raise();
    window->Thaw();
}

/// The windows that are listed in the Window menu.
class OpenWindows {
public:
    static OpenWindows& Get()
    {
        static OpenWindows& windows = *new OpenWindows;
        return windows;
    }

    void Add(wxTopLevelWindow* window, const String& group);
    wxMenu* FillMenu();

private:
    using Window = wxWeakRef<wxTopLevelWindow>;
    struct Entry {
        Window window;
        String group;
    };

    void RemoveClosed();
    void OnCommand(wxCommandEvent& event);

    vector<Entry> m_Entries;
    wxWeakRef<wxMenu> m_Menu; // belongs to a menu bar
};

void OpenWindows::Add(wxTopLevelWindow* window, const String& group)
{
    constexpr int k_Small = 100;

    RemoveClosed();
    m_Entries.push_back({window, group});

    const wxSize size = window->GetSize();
    if (window->IsShown() && (size.x < k_Small || size.y < k_Small))
        PlaceOverMainWindow(window);
}

void OpenWindows::RemoveClosed()
{
    std::erase_if(m_Entries, [](const Entry& entry) { return IsClosed(entry.window); });
}

wxMenu* OpenWindows::FillMenu()
{
    if (!m_Menu) {
        m_Menu = new wxMenu;
        m_Menu->Bind(wxEVT_MENU, &OpenWindows::OnCommand, this, k_MainWindow, k_CollectAll);
    }
    while (m_Menu->GetMenuItemCount() > 0)
        m_Menu->Destroy(m_Menu->FindItemByPosition(0));

    RemoveClosed();
    if (m_Entries.empty()) {
        m_Menu->Append(wxID_ANY, _("No open windows"))->Enable(false);
        return m_Menu;
    }

    map<String, vector<int>> groups;
    for (int i = 0; i < std::ssize(m_Entries) && k_FirstWindow + i <= k_LastWindow; ++i)
        groups[m_Entries[i].group].push_back(i);

    m_Menu->Append(k_MainWindow, _("Main Window"));
    for (const auto& [group, members] : groups) {
        m_Menu->AppendSeparator();
        if (!group.Empty())
            m_Menu->Append(wxID_ANY, "   " + MenuLabel(ToWx(group)))->Enable(false);
        for (int i : members)
            m_Menu->Append(k_FirstWindow + i, MenuLabel(m_Entries[i].window->GetTitle()));
    }
    m_Menu->AppendSeparator();
    m_Menu->Append(k_CollectAll, _("Collect All"),
                   _("Center all open windows over the main window"));
    m_Menu->Append(k_CloseAll, _("Close All"));
    return m_Menu;
}

void OpenWindows::OnCommand(wxCommandEvent& event)
{
    event.Skip();
    const int id = event.GetId();
    if (id == k_MainWindow)
        return wxTheApp->GetTopWindow()->Raise();
    if (id <= k_LastWindow) {
        const size_t index = id - k_FirstWindow;
        if (index < m_Entries.size() && m_Entries[index].window)
            m_Entries[index].window->Raise();
        return;
    }

    for (const Entry& entry : vector<Entry>(m_Entries)) {
        if (IsClosed(entry.window)) // closing one window can close others
            continue;
        if (id == k_CloseAll)
            entry.window->Close();
        else
            PlaceOverMainWindow(entry.window);
    }
}

}

void wxOpenUserWindow(wxTopLevelWindow* window, const String& group)
{
    OpenWindows::Get().Add(window, group);
}

wxMenu* wxGetOpenWindowMenu()
{
    return OpenWindows::Get().FillMenu();
}

}
