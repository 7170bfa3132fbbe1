#pragma once

#include <wx/arrstr.h>
#include <wx/clntdata.h>

#include <wx/wxdblistctrl.h>

namespace plonix {

/// A list of strings with the interface of wxListBox.
///
/// Sends wxEVT_LISTBOX with the index of a selected entry, or with -1 when one is deselected, and
/// wxEVT_LISTBOX_DCLICK.
class wxpListBox : public wxDBListCtrl {
public:
    /// Accepts wxLB_SINGLE, wxLB_SORT and k_EditCells. Several entries can be selected otherwise.
    explicit wxpListBox(wxWindow* parent, int id = wxID_ANY, const wxArrayString& entries = {},
                        long style = 0);
    ~wxpListBox() override;

    /// Returns the index of the new entry: the last, or its place in a sorted list box. The list
    /// box takes the ownership of `data`.
    int Append(const wxString& text, wxClientData* data = nullptr);
    /// Ignores an invalid index, as do all functions here.
    void Delete(int index);

    unsigned GetCount() const { return static_cast<unsigned>(m_Entries.size()); }
    const wxString& GetString(int index) const;
    void SetString(int index, const wxString& text);
    wxArrayString GetStrings() const;
    /// Returns the first entry with exactly this text, or -1.
    int FindString(const wxString& text) const;
    wxClientData* GetClientObject(int index) const;

    bool IsSelected(int index) const { return IsRowSelected(index); }
    /// Returns the first selected entry, or -1.
    int GetSingleSelection() const;
    wxString GetStringSelection() const;
    // These two send no events.
    void SetSelection(int index);
    /// Returns false if no entry has exactly this text.
    bool SetStringSelection(const wxString& text);

    bool IsRowSelected(int row) const override;
    std::vector<int> GetSelection() const override;
    String GetDisplayText(int row, int column) const override;

protected:
    void DoClear() override;
    void CommitCellEdit() override;

private:
    struct Entry {
        wxString m_Text;
        std::unique_ptr<wxClientData> m_Data{};
        bool m_Selected = false;
    };

    void OnSize(wxSizeEvent& event);
    void OnItemSelected(wxListEvent& event);
    void OnItemDeselected(wxListEvent& event);
    void OnItemActivated(wxListEvent& event);
    void SetSelected(int row, bool selected);
    void SendListBoxEvent(wxEventType type, int index);
    bool IsValid(int index) const;

    std::vector<Entry> m_Entries;
    bool m_Quiet = false; ///< sends no list box events
};

}
