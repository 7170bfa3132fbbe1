#pragma once

#include <functional>

#include <wx/weakref.h>

#include <wx/wxpnotebook.h>

#include <plonix/handlerlist.h>

#include "views/viewpresets.h"

namespace plonix {

class CustomizePage;
class ViewPage;

/// The notebook of views. The set of views is stored in the options whenever it changes.
class ViewManager : public wxpNotebook, public Receiver {
public:
    using Views = ViewPresets::Views;

    /// Stands for the built-in views where the master prescribes a preset.
    static constexpr const char* k_DefaultViews = "\n;;Default;";

    explicit ViewManager(wxWindow* parent);
    ~ViewManager() override;

    /// In the order of the tabs.
    const Views& GetViews() const { return m_Views; }
    /// Selects the last tab if there is no such view.
    void SelectView(size_t index);
    /// Gives the focus to the first list of the selected view.
    void FocusView();

    /// The tab in which the user edits the views. It is always the last one.
    bool IsCustomizeShown() const { return m_Customize; }
    void ShowCustomize(bool show);

    // These change the set of views, and rebuild the tab "Customize". Its own controls call them, so
    // they take effect later: when no menu and no modal dialog is open.

    void AddView();
    void RemoveView(size_t index);
    /// Exchanges the view with the one before it.
    void MoveViewUp(size_t index);
    void RestoreDefaultViews();
    /// Keeps the views if the preset is unknown or has none.
    void ApplyPreset(const String& name);

    // These change one view at once.

    void RenameView(size_t index, const String& name);
    void SetLists(size_t index, int lists);
    void SetMainFilter(size_t index, const ViewFilter& filter);

    const ViewPresets& GetPresets() const { return m_Presets; }
    /// Asks the master to store the views for all clients.
    void SavePreset(const String& name) const;
    /// The name of the preset that the master last prescribed, or an empty string.
    static String DefaultPreset();

private:
    void OnMasterOptions(const std::shared_ptr<SetMasterOptionsMsg>& message);
    void ApplyDefaultPreset(const String& name);
    void FollowCreator();
    void OnPageChanged(wxAuiNotebookEvent& event);
    void OnIdle(wxIdleEvent& event);

    /// Runs `change` later. The tabs from `first` on then show the views that are at their places.
    void ChangeLater(size_t first, std::function<void()> change);
    void ReplaceViews(Views views);
    void UpdatePages(size_t first);
    ViewPage* GetViewPage(size_t index) const;
    void SaveViews();

    String m_Creator; // the last known name of the user
    Views m_Views;
    ViewPresets m_Presets;
    CustomizePage* m_Customize = nullptr;
    uint64 m_SeenOptions = 0;
    bool m_Building = false; // page changes are not the user's
    vector<std::function<void()>> m_Changes;
};

}
