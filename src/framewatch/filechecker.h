#pragma once

#include <functional>
#include <memory>

#include <wx/runlater.h>
#include <wx/wxtimed.h>

#include "analysis.h"
#include "filescan.h"

namespace plonix {

class FileList;

/// Looks up files of a list on other threads, and brings the list up to date as the answers arrive.
/// It does one thing at a time.
class FileChecker : private wxTimed {
public:
    /// Gets the files that have changed, in ascending order.
    using Finished = std::function<void(const vector<size_t>& changed)>;

    /// Calls `progressed` whenever the list was updated.
    FileChecker(FileList& list, std::function<void()> progressed);

    /// Cancels what is in progress, and looks up these files.
    void Start(vector<size_t> files, const AnalysisSettings& settings, Finished finished,
               FileScan::LookUp lookUp = RegularFile::Find);
    void Cancel() { m_Scan.reset(); }
    bool IsRunning() const { return m_Scan != nullptr; }

    /// The number of files in progress, and how many of them have been looked up.
    size_t FileCount() const { return m_Scan ? m_Scan->FileCount() : 0; }
    size_t CheckedCount() const { return m_Scan ? m_Scan->TakenCount() : 0; }

private:
    void OnTimer() override { TakeResults(); }
    void TakeResults();

    FileList& m_List;
    const WindowRef m_Window;
    const std::function<void()> m_Progressed;
    AnalysisSettings m_Settings;
    Finished m_Finished;
    std::unique_ptr<FileScan> m_Scan;
    vector<size_t> m_Changed;
};

}
