#pragma once

#include <functional>

#include <plonix/parameter.h>
#include <wx/wxppanel.h>

namespace plonix {

class wxpCheckBox;

/// What the editors of a grid have in common.
struct PropertyEditorOptions {
    String section; ///< Of the options file, for the directories that were used last.
    bool plainOverride = false; ///< BoolOverride parameters are plain switches.
    /// Called when a choice of the user ends the edit.
    std::function<void()> commit;
    /// Called when the user has chosen a value in a dialog. The edit continues.
    std::function<void(const String& value)> enter{};
};

/// The controls over a cell in which the user edits one value.
class PropertyEditor : public wxpPanel {
public:
    /// Returns null for parameters that cannot be edited, such as headings.
    static PropertyEditor* Create(wxWindow* parent, std::shared_ptr<const Parameter> parameter,
                                  const String& value, int width, PropertyEditorOptions options);

    /// False if the user has neither changed nor chosen anything. The value must then stay as it is,
    /// because not every value looks the same after it has been shown and read.
    bool HasChanged() const { return m_Chosen || m_Read() != m_Shown; }
    String GetValue() const { return m_Read(); }
    /// Shows a new value, unless the user has begun to change the old one.
    void Follow(const String& value);

    /// The user has pressed the drawn value at `x`. Toggles a switch, opens a list or moves the focus
    /// to the box that is drawn there, so that one click is enough.
    void Press(int x);
    void SetFocus() override;

private:
    using Show = std::function<void(const String& value)>;
    using Read = std::function<String()>;
    struct Builder;

    void EnterChosen();

    PropertyEditor(wxWindow* parent, std::shared_ptr<const Parameter> parameter,
                   PropertyEditorOptions options);

    const std::shared_ptr<const Parameter> m_Parameter;
    const PropertyEditorOptions m_Options;
    wxWindow* m_First = nullptr; // the control that gets the focus
    wxpCheckBox* m_Switch = nullptr; // if it is also drawn with a mark
    Show m_Show;
    Read m_Read;
    String m_Shown; // what reading returned before the user changed anything
    bool m_Chosen = false;
};

}
