#include <wx/celleditor.h>

#include <algorithm>
#include <vector>

#include <wx/toplevel.h>
#include <wx/wxpbutton.h>
#include <wx/wxpcheckbox.h>
#include <wx/wxppanel.h>
#include <wx/wxptextctrl.h>

#include "base/heldkey.h"
#include "controls/dropdownlist.h"

namespace plonix {
namespace {

void ForEachWindow(wxWindow& window, const std::function<void(wxWindow&)>& visit)
{
    visit(window);
    for (wxWindow* child : window.GetChildren())
        ForEachWindow(*child, visit);
}

/// The open list of a choice is a top-level window. It seems to keep the focus when the user turns to
/// another window.
bool IsFocused(wxWindow& editor)
{
    wxWindow* window = wxWindow::FindFocus();
    if (editor.IsDescendant(window))
        return true;
    auto* const frame = dynamic_cast<wxTopLevelWindow*>(wxGetTopLevelParent(&editor));
    while (window && window != &editor)
        window = window->GetParent();
    return window && frame && frame->IsActive();
}

/// The toolkit would move the focus out of these controls, in no useful order.
bool HasNoUseForArrows(wxWindow* control)
{
    const auto* text = dynamic_cast<wxpTextCtrl*>(control);
    return text ? !text->IsMultiLine()
                : dynamic_cast<wxpCheckBox*>(control) || dynamic_cast<wxpButton*>(control);
}

/// Adds what Tab stops at, also in panels of controls such as those for a date and time.
void AddTabStops(const wxWindow& window, std::vector<wxWindow*>& stops)
{
    for (wxWindow* const child : window.GetChildren()) {
        if (dynamic_cast<wxpPanel*>(child))
            AddTabStops(*child, stops);
        else if (child->CanAcceptFocusFromKeyboard())
            stops.push_back(child);
    }
}

}

CellEditor::CellEditor(wxWindow& list) : m_List(list), m_TopLevel(wxGetTopLevelParent(&list))
{
    // This event arrives before the click that moves the focus takes effect, so that a click on OK
    // finds the edit committed.
    if (m_TopLevel)
        m_TopLevel->Bind(wxEVT_CHILD_FOCUS, &CellEditor::OnChildFocus, this);
}

CellEditor::~CellEditor()
{
    if (m_TopLevel)
        m_TopLevel->Unbind(wxEVT_CHILD_FOCUS, &CellEditor::OnChildFocus, this);
}

void CellEditor::Begin(wxWindow& editor, Edit edit)
{
    End(Result::Commit);
    m_Editor = &editor;
    m_Edit = std::move(edit);
    m_OpenDialogs = 0;
    Register();
    editor.Bind(wxEVT_CHAR_HOOK, &CellEditor::OnKey, this);
    ForEachWindow(editor, [this](wxWindow& window) {
        window.Bind(wxEVT_KILL_FOCUS, &CellEditor::OnFocusLost, this);
    });
    editor.SetFocus();
}

void CellEditor::End(Result result)
{
    if (!m_Editor)
        return;
    // Detached first, because committing can open a message box, which moves the focus again.
    m_Editor = nullptr;
    Unregister();
    const Edit edit = std::exchange(m_Edit, {});
    edit.end(result);
}

void CellEditor::OnKey(wxKeyEvent& event)
{
    wxWindow* const focused = wxWindow::FindFocus();
    const auto* text = dynamic_cast<wxpTextCtrl*>(focused);
    // Tab also leaves a choice whose list is open.
    if (IsListOpen(focused) && (text || event.GetKeyCode() != WXK_TAB)) {
        event.Skip();
        return;
    }
    switch (event.GetKeyCode()) {
    case WXK_RETURN:
    case WXK_NUMPAD_ENTER:
        IgnoreWhileHeld(event.GetKeyCode());
        if (auto* const button = dynamic_cast<wxpButton*>(focused))
            button->EmulateClick();
        else
            End(Result::Commit);
        break;
    case WXK_ESCAPE:
        IgnoreWhileHeld(WXK_ESCAPE);
        End(Result::Cancel);
        break;
    case WXK_TAB:
        if (event.ControlDown()) { // turns the pages of a notebook
            event.Skip();
            break;
        }
        if (wxWindow* const control = FindNeighbor(focused, event.ShiftDown() ? -1 : 1)) {
            control->SetFocus();
            break;
        }
        if (const auto next = m_Edit.next) {
            End(Result::Commit);
            next(event.ShiftDown() ? -1 : 1);
            break;
        }
        event.Skip();
        break;
    case WXK_UP:
    case WXK_DOWN:
        if (const auto next = m_Edit.nextRow; next && HasNoUseForArrows(focused)) {
            End(Result::Commit);
            next(event.GetKeyCode() == WXK_UP ? -1 : 1);
            break;
        }
        [[fallthrough]];
    default: event.Skip();
    }
}

/// Returns the next or previous control of an editor that consists of several, or null at its end.
wxWindow* CellEditor::FindNeighbor(wxWindow* focused, int direction) const
{
    std::vector<wxWindow*> controls;
    AddTabStops(*m_Editor, controls);
    const auto found = std::ranges::find_if(
        controls, [focused](const wxWindow* control) { return control->IsDescendant(focused); });
    if (found == controls.end())
        return nullptr;
    const auto neighbor = static_cast<size_t>(found - controls.begin() + direction);
    return neighbor < controls.size() ? controls[neighbor] : nullptr;
}

/// Also receives the focus of dialogs that the editor has opened.
void CellEditor::OnChildFocus(wxChildFocusEvent& event)
{
    event.Skip();
    if (m_Editor && m_OpenDialogs == 0 && !m_Editor->IsDescendant(event.GetWindow()))
        End(Result::Commit);
}

/// Another window or program may have taken the focus, without an event for our window.
void CellEditor::OnFocusLost(wxFocusEvent& event)
{
    event.Skip();
    m_List.CallAfter([this] {
        if (m_Editor && m_OpenDialogs == 0 && !IsFocused(*m_Editor))
            End(Result::Commit);
    });
}

int CellEditor::Enter(wxDialog*)
{
    ++m_OpenDialogs;
    return wxID_NONE;
}

void CellEditor::Exit(wxDialog*)
{
    m_OpenDialogs = std::max(m_OpenDialogs - 1, 0); // one may have been open before the edit
}

}
