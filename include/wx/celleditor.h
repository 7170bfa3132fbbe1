#pragma once

#include <functional>

#include <wx/event.h>
#include <wx/modalhook.h>
#include <wx/weakref.h>
#include <wx/window.h>

namespace plonix {

/// Ends in-place edits: exactly once, and before the click that ends an edit takes effect.
///
/// Enter, Tab in its last control, a click elsewhere and the loss of the focus commit an edit;
/// Escape cancels it. The dialog that contains the list does not see these keys. An edit continues
/// while a modal dialog is open, since its editor may have opened the dialog. Lives as long as the
/// list.
class CellEditor : private wxModalDialogHook {
public:
    enum class Result { Commit, Cancel };

    /// What the owner does for an edit. `end` is called once; it takes over the value unless the
    /// edit was canceled, and then removes the editor from the list.
    struct Edit {
        std::function<void(Result)> end;
        /// Called after `end` when Tab (1) or Shift+Tab (-1) was pressed. Without it, these keys move
        /// the focus as usual.
        std::function<void(int)> next{};
        /// The same for Down (1) and Up (-1), except in controls that use these keys.
        std::function<void(int)> nextRow{};
    };

    /// Edits in `list`, which takes the focus when an editor that had it is closed.
    explicit CellEditor(wxWindow& list);
    ~CellEditor() override;
    CellEditor(const CellEditor&) = delete;
    CellEditor& operator=(const CellEditor&) = delete;

    /// Commits the current edit and begins another one. The editor is a control or a panel of
    /// controls, is already in its place and gets the focus.
    void Begin(wxWindow& editor, Edit edit);
    /// Does nothing if no edit is active.
    void End(Result result);
    bool IsActive() const { return m_Editor; }

private:
    int Enter(wxDialog* dialog) override;
    void Exit(wxDialog* dialog) override;

    void OnKey(wxKeyEvent& event);
    wxWindow* FindNeighbor(wxWindow* focused, int direction) const;
    void OnChildFocus(wxChildFocusEvent& event);
    void OnFocusLost(wxFocusEvent& event);

    wxWindow& m_List;
    wxWeakRef<wxWindow> m_TopLevel;
    wxWeakRef<wxWindow> m_Editor;
    Edit m_Edit;
    int m_OpenDialogs = 0; ///< modal ones, opened during the edit
};

}
