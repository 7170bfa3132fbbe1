#pragma once

#include <wx/wxpcolormanaged.h>

#include <wx/checklst.h>
#include <wx/ctrlsub.h>
#include <wx/scrolwin.h>

#include <vector>

namespace plonix {

/// A list of entries with a check mark each. Sends wxEVT_CHECKLISTBOX with the new state of the
/// changed entry, or -1 after all have been changed.
class wxpCheckListBox : public wxScrolled<wxWindow>,
                        public wxItemContainer,
                        public wxpColorManaged {
public:
    wxpCheckListBox(wxWindow* parent, int id, const wxPoint& position = wxDefaultPosition,
                    const wxSize& size = wxDefaultSize, int count = 0,
                    const wxString choices[] = nullptr, long style = 0,
                    const wxValidator& validator = wxDefaultValidator,
                    const wxString& name = wxASCII_STR(wxListBoxNameStr));
    wxpCheckListBox(wxWindow* parent, int id, const wxPoint& position, const wxSize& size,
                    const wxArrayString& choices, long style = 0,
                    const wxValidator& validator = wxDefaultValidator,
                    const wxString& name = wxASCII_STR(wxListBoxNameStr));

    /// Does not repaint, but sends an event.
    void Check(unsigned int index, bool check = true);
    void Uncheck(unsigned int index) { Check(index, false); }
    void Toggle(unsigned int index);
    void CheckAll();
    void CheckNone();

    bool IsChecked(unsigned int index) const;
    bool IsAnyChecked() const;
    /// Appends the indexes, and returns the size of the array.
    unsigned int GetCheckedItems(wxArrayInt& checked) const;

    unsigned int GetCount() const override;
    wxString GetString(unsigned int index) const override;
    void SetString(unsigned int index, const wxString& text) override;
    void SetSelection(int index) override;
    int GetSelection() const override;

    // The window has functions of the same names.
    using wxItemContainer::GetClientData;
    using wxItemContainer::GetClientObject;
    using wxItemContainer::SetClientData;
    using wxItemContainer::SetClientObject;

protected:
    void OnDraw(wxDC& dc) override;
    int DoInsertItems(const wxArrayStringsAdapter& items, unsigned int position, void** clientData,
                      wxClientDataType type) override;
    void DoSetItemClientData(unsigned int index, void* clientData) override;
    void* DoGetItemClientData(unsigned int index) const override;
    void DoClear() override;
    void DoDeleteOneItem(unsigned int index) override;

private:
    struct Entry {
        wxString text;
        bool checked = false;
        void* clientData = nullptr;
    };

    void OnLeftClick(wxMouseEvent& event);
    void OnContextMenu(wxContextMenuEvent& event);
    void OnKeyDown(wxKeyEvent& event);
    void SetAll(bool checked);
    void MoveSelection(int row);
    int RowsPerPage() const;
    void SendEvent(int state);
    void UpdateVirtualHeight();

    std::vector<Entry> m_Entries;
    int m_RowHeight = 0;
    int m_Selection = wxNOT_FOUND;
};

} // namespace plonix
