#pragma once

#include <wx/wxplonixdlg.h>
#include <zelk/path.h>

namespace plonix {

class wxpButton;
class wxpCheckBox;
class wxpListBox;
class wxpTextCtrl;

/// Edits a job's list of image formats.
class PathsDlg : public wxPlonixDlg {
public:
    PathsDlg(wxWindow* parent, const vector<Path>& paths);

    vector<Path> GetPaths() const;

private:
    void SelectionChanged();
    void OnAdd();
    void OnEdit();
    void OnRemove();

    wxpListBox* m_Paths;
    wxpButton* m_Edit;
    wxpButton* m_Remove;
};

/// Edits one image format, or derives it from a frame's file.
class EditPathDlg : public wxPlonixDlg {
public:
    EditPathDlg(wxWindow* parent, const wxString& path);

    wxString GetPath() const;

private:
    void OnBrowse();
    void OnCheckGuess();

    wxpTextCtrl* m_Path;
    wxpCheckBox* m_GuessFrames;
};

}
