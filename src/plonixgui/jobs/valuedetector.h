#pragma once

#include <functional>

#include <wx/timer.h>

#include "jobs/detection.h"

class wxWindow;

namespace plonix {

/// Detects values on other threads. Their results wait while a modal dialog is open, because they can
/// replace the editor that has opened it.
class ValueDetector {
public:
    using Apply = std::function<void(const DetectedValues& detected)>;

    /// Lives as long as the window.
    explicit ValueDetector(wxWindow& window);

    /// From now on, nobody waits for an earlier detection, although its result still arrives.
    void Start(const Detection& detection, Apply apply);
    /// False from 30 seconds after the last start, because a file server may never answer.
    bool IsBusy() const { return m_IsBusy && (m_Limit.IsRunning() || !m_Results.empty()); }
    /// Ends the wait for the last detection.
    void Stop();
    /// Calls `then` as soon as it is not busy, but not while a modal dialog is open. Replaces an
    /// earlier call that still waits.
    void WhenDone(std::function<void()> then);

private:
    void ApplyResults();
    void EndWaiting();

    wxWindow& m_Window;
    unsigned m_Latest = 0;
    bool m_IsBusy = false;
    vector<std::function<void()>> m_Results; // not applied yet
    std::function<void()> m_Then;
    wxTimer m_Limit;
};

}
