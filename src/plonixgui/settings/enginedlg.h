#pragma once

#include <array>

#include <wx/filedialogs.h>
#include <wx/wxplonixdlg.h>

#include <plonix/handlerlist.h>
#include <zelk/path.h>

#include "farm/watcher.h"
#include "settings/engineedits.h"

class wxSlider;

namespace plonix {

class PoolList;
class ProductChoice;
class ProductListBox;
class PropertyChangedEvent;
class PropertyGrid;
class wxpButton;
class wxpCheckBox;
class wxpChoice;
class wxpNotebook;
class wxpStaticText;
class wxpTextCtrl;

/// Edits the settings of the engines that were selected when it opened. It shows one at a time, and
/// can change all at once. Nothing reaches the farm before "Apply", except for the names of pools.
///
/// What others change while it is open appears in it, except in the field that is being edited.
class EngineDlg : public wxPlonixDlg, private EngineWatcher, private Receiver {
public:
    enum Page { k_Settings, k_Products, k_Pools, k_Events };

    /// Tells the user if no engine is selected.
    static void Open(Page page);
    ~EngineDlg() override;

private:
    EngineDlg(vector<UID> engines, Page page);

    // Layout
    void AddPage(wxWindow* page, const wxString& title, const wxString& help);
    wxSizer* CreateHeading();
    wxSizer* CreateButtons();
    void AddSettingsPage();
    void AddCoreSettings(wxWindow* page, wxSizer& sizer);
    void AddRestrictions(wxWindow* page, wxSizer& sizer);
    void AddPowerSettings(wxWindow* page, wxSizer& sizer);
    void AddProductsPage();
    void AddPoolsPage();
    wxSizer* CreatePoolButtons(wxWindow* page);
    void AddEventsPage();

    // Rows. Each shows a setting and changes it.
    struct Display {
        std::function<void(const Engine&)> show;
        wxWindow* field = nullptr; // if the user types into it
    };
    using Change = std::function<void(Engine&)>;
    void AddHeading(wxWindow* page, wxSizer& sizer, const wxString& label);
    wxpCheckBox* AddCheckBox(wxWindow* page, wxSizer& sizer, const wxString& label,
                             const wxString& help, std::function<bool(const Engine&)> read,
                             std::function<void(Engine&, bool)> write);
    wxSlider* AddSlider(wxWindow* page, wxSizer& sizer, const wxString& label, const wxString& help,
                        int lowest, std::function<int(const Engine&)> highest,
                        std::function<int(const Engine&)> read,
                        std::function<void(Engine&, int)> write,
                        std::function<wxString(int)> describe);
    /// Returns a box for a setting that is stored as it is typed.
    wxpTextCtrl* AddTypedSetting(wxWindow* page, const String& name);
    void AddMinutes(wxWindow* page, wxSizer& sizer, const wxString& label, const wxString& help,
                    unsigned (CommonEngine::*read)() const, void (CommonEngine::*write)(unsigned));

    // Editing
    const UID& Shown() const { return m_Engines[m_Shown]; }
    /// The engines that a change applies to.
    vector<UID> Targets() const;
    void ChangeEngines(const Change& change);
    void ShowEngine();
    void OnUpdate() override;
    /// Leaves out the field in which `typing` is.
    void ShowSettings(wxWindow* typing);
    void ShowProduct();
    void ShowOptions();
    void ShowPools();
    void UpdateButtons();
    void OnPropertyChanged(PropertyChangedEvent& event);
    void OnDisconnected(wxCommandEvent& event);
    void SetPools(const vector<UID>& pools);
    void MovePool(int offset);
    void RenamePool(const UID& pool);
    void DeletePool(const UID& pool);

    // Commands
    /// Sends the edits. Returns false if there is no connection.
    bool TransferDataFromWindow() override;
    void ReportRemoved(const vector<UID>& engines);
    /// Takes over what is being typed.
    void FinishTyping();
    /// Does the same before a command. Returns false if the user would rather correct something.
    bool ConfirmTyped();
    void CopyToAll();
    void ResetToDefault();
    void SaveAsDefault();
    void ShowPresets();
    void LoadFile();
    void SaveFile();
    Path AskForEngineFile(FilePurpose purpose, const wxString& prompt);
    void Load(const Path& path);
    void Save(const Path& path);
    void ShowFileProblem(const wxString& problem, const Path& path);

    const vector<UID> m_Engines; // ordered by name
    map<UID, String> m_Names; // also of engines that have left the farm
    size_t m_Shown = 0;
    EngineEdits m_Edits;
    Engine m_ShownEngine; // as the controls show it
    OptionMap m_ShownOptions; // of the chosen product
    bool m_IsOutdated = false; // an inherited setting, or one whose field was being edited
    vector<Display> m_Displays; // for each setting
    vector<std::function<void()>> m_TypedSettings; // store what is being typed
    vector<wxString> m_Refused; // settings that show their old values again
    bool m_Showing = false; // changes of the controls are not the user's

    wxpNotebook* m_Book;
    std::array<wxpStaticText*, 4> m_Facts{};
    wxpCheckBox* m_CopyAll = nullptr; // with several engines only
    wxpButton* m_CopyNow = nullptr;
    wxpButton* m_Reset;
    ProductListBox* m_Enabled;
    ProductChoice* m_Product;
    PropertyGrid* m_Grid;
    PoolList* m_Assigned;
    PoolList* m_Others;
    vector<std::pair<wxpButton*, std::function<bool()>>> m_PoolButtons; // and when they are enabled
};

}
