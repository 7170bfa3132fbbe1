#pragma once

#include <memory>

#include <wx/celleditor.h>
#include <wx/wxdbtreelistctrl.h>

#include <plonix/parameter.h>

class wxBoxSizer;

namespace plonix {

class Engine;
class Job;
class Product;
class PropertyEditor;
class wxpCheckBox;
class wxpTextCtrl;

/// The user has changed a value or its check mark. Travels up through all parent windows.
class PropertyChangedEvent : public wxEvent {
public:
    PropertyChangedEvent(const String& name, const String& value, bool isEmptied);

    wxEvent* Clone() const override { return new PropertyChangedEvent(*this); }

    String m_Name;
    String m_Value;
    bool m_IsEmptied; ///< The value can still be the default.
};

wxDECLARE_EVENT(PROPERTY_CHANGED_EVENT, PropertyChangedEvent);

/// Shows the parameters of a product with their values, in groups, and lets the user filter and edit
/// them.
///
/// The owner fills the grid, loads values, and reads them back. Every function that reads or replaces
/// values ends an open editor first: reading keeps what was typed, replacing discards it.
class PropertyGrid : public wxDBTreeListCtrl {
public:
    // Styles

    static constexpr long k_NoOverride = 0x20000; ///< BoolOverride parameters are plain switches.
    static constexpr long k_OutputDisplay = 0x40000; ///< Read-only, with "Advanced" and "Raw".
    static constexpr long k_CheckBoxes = 0x80000; ///< Only ticked rows are edited and read back.

    /// Omits advanced parameters. Add it to the flags of FillParameters.
    static constexpr unsigned k_NoAdvanced = 0x80000000;

    struct Row {
        std::shared_ptr<const Parameter> param;
        bool checked = false;
        bool raw = false; ///< Shows the value even if there is a display string.
        String value; ///< As a job holds it.
        String display; ///< Empty if the value itself is shown.
    };

    /// The filter and the check boxes are remembered in the options section `name`.
    PropertyGrid(wxWindow* parent, const String& name, long style = 0);
    ~PropertyGrid() override;

    /// The grid with its filter row. The owner adds this to its own layout, not the grid.
    wxBoxSizer* GetLayout() const { return m_Layout; }

    // Rows

    /// Adds rows for the parameters that have all the flags. Ignores a null product.
    void FillParameters(const std::shared_ptr<const Product>& product, unsigned flags);
    /// Adds rows for the sub-parameters that have one of the flags, or none at all.
    void FillParameters(const std::shared_ptr<const Parameter>& group, unsigned flags);
    void RemoveAllRows();

    // Values

    /// Opens the editor of the first row that has one.
    void EditFirst();
    /// Takes over what was typed into an open editor, and closes it.
    void Commit();
    bool IsEditing() const { return m_CellEditor.IsActive(); }
    void FromJob(const Job& job);
    void FromEngine(const Engine& engine);
    void FromMap(const OptionMap& values);
    /// Keeps the other entries of the map.
    void ToMap(OptionMap& values);
    /// Does the same, but ignores an open editor.
    void AddStoredValues(OptionMap& values) const;
    /// Shows the options in the value of a parameter of the kind Parameters.
    void FromParametersString(const Parameter& group, const String& value);
    /// Returns that value with the changes that the user has made to its options. Ignores an open
    /// editor.
    String ToParametersString(const Parameter& group);

    /// Sends no event. Returns false if there is no such row. An open editor keeps what was typed.
    bool SetParameter(const String& name, const String& value);
    /// Adds the display names of required parameters without a value.
    void AddMissing(vector<String>& names) const;
    void ResetToDefault();
    bool IsAtDefault() const;

protected:
    void PrepareToDraw(int line) override;
    void PrepareColors(int line, int endLine, int hotLine, wxColour& text, wxColour& back) override;
    void DrawCell(wxDC& dc, int line, int column, wxRect rect, bool hot) override;
    String GetCellToolTip(int line, int column) const override;

private:
    // Rows and what the tree shows of them

    void BuildFilterRow();
    void Refill();
    void DoRefill();
    bool IsShown(const Row& row, const vector<String>& words, bool advanced) const;
    void AppendRow(size_t index);
    bool AllowDefault(const Row& row) const;
    /// Takes over a value: an empty one becomes the default where that is allowed.
    void SetValue(Row& row, const String& value) const;
    /// Derives the display string from the value.
    void Finalize(Row& row) const;
    Row* FindRow(const String& name);
    /// Returns null if the line shows no row.
    Row* RowOnLine(int line);
    const Row* RowOnLine(int line) const
    {
        return const_cast<PropertyGrid*>(this)->RowOnLine(line);
    }
    String GetCellText(const Row& row, int column) const;
    bool ShowsRaw() const;
    int GetNameWidth(const Parameter& parameter) const;
    void UpdateColumns(bool redraw);
    void DrawHeading(wxDC& dc, int line, int column, const wxRect& rect, bool hot);

    // Editing

    void OnSelected(wxListEvent& event);
    void OnCellPressed(int row, int column, int x, int y,
                       const wxKeyboardState& modifiers) override;
    void OnFocus(wxFocusEvent& event);
    void OnKeyDown(wxKeyEvent& event);
    void OnEnter(wxKeyEvent& event);
    void ToggleCheckBox(int line);
    void OpenEditor(int line);
    void EndEdit(CellEditor::Result result);
    void EditNext(int line, int direction);
    void ShowContextMenu(int line, const wxPoint& position);
    void Enter(Row& row, const String& value);
    void SendChangeEvent(const Row& row, bool isEmptied);

    const String m_OptionsSection;
    const long m_GridStyle;
    wxBoxSizer* m_Layout = nullptr;
    wxpTextCtrl* m_FilterBox = nullptr;
    wxpCheckBox* m_AdvancedBox = nullptr; // these two only with k_OutputDisplay
    wxpCheckBox* m_RawBox = nullptr;
    vector<Row> m_Rows;
    String m_GroupValue; // as given to FromParametersString
    OptionMap m_GroupOptions; // as then shown
    unsigned m_FillFlags = 0;
    wxDBTreeListItem* m_Group = nullptr; // while the tree is being filled
    int m_NameWidth = 0; // of the widest shown name
    const Row* m_Drawn = nullptr;

    CellEditor m_CellEditor;
    PropertyEditor* m_Editor = nullptr; // null while nothing is edited
    int m_EditedLine = -1; // or the line that was edited last
};

}
