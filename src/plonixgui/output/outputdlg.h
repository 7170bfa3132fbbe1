#pragma once

#include <memory>

#include <wx/timer.h>

#include <wx/wxplonixframe.h>

#include "output/linereader.h"

namespace plonix {

class wxTextLineCtrl;

/// Shows a string, or the lines of a source while they arrive.
class OutputDlg : public wxPlonixFrame {
public:
    /// `group` is the window's heading in the Window menu.
    OutputDlg(const wxString& title, const String& group, std::unique_ptr<TextSource> source);
    OutputDlg(const wxString& title, const String& group, const String& text);
    ~OutputDlg() override;

private:
    OutputDlg(const wxString& title, const String& group);

    void ShowLines();

    wxTextLineCtrl* m_Viewer;
    std::unique_ptr<LineReader> m_Reader;
    vector<String> m_Lines; // taken from the reader, and not yet shown from m_Next on
    size_t m_Next = 0;
    bool m_Waiting = true; // for the first line
    wxTimer m_Timer;
};

}
