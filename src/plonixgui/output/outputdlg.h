#pragma once

#include <memory>

#include <wx/timer.h>

#include <wx/wxplonixframe.h>

#include "output/outputreader.h"

namespace plonix {

class wxTextLineCtrl;

/// Shows a string, or the lines of a source while they arrive.
class OutputDlg : public wxPlonixFrame {
public:
    /// `group` is the window's heading in the Window menu. The window shows `waiting` until the first
    /// text arrives.
    OutputDlg(const wxString& title, const String& group, std::unique_ptr<TextSource> source,
              const wxString& waiting);
    OutputDlg(const wxString& title, const String& group, const String& text);

private:
    /// Stays hidden until Open is called.
    explicit OutputDlg(const wxString& title);

    void Open(const String& group);
    void WidenToText();
    void ShowNews();
    void ShowLine(String line);

    wxTextLineCtrl* m_Viewer;
    std::unique_ptr<OutputReader> m_Reader;
    OutputReader::News m_News; // its lines are not yet shown from m_Next on
    size_t m_Next = 0;
    bool m_ReplacesLast = true; // the last line is unfinished, or says that the window is waiting
    wxTimer m_Timer;
};

}
