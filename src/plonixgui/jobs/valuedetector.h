#pragma once

#include <functional>

#include <wx/timer.h>

#include <plonix/stringhelpers.h>

class wxWindow;

namespace plonix {

/// Finds the values of a job that follow from an edited one, such as the frames of a scene. That can
/// take long, because it may read a large file or run a renderer, so it happens on other threads.
class ValueDetector {
public:
    /// Receives the values that follow. The edited one can be among them.
    using Apply = std::function<void(const OptionMap& changes)>;

    /// Lives as long as the window.
    explicit ValueDetector(wxWindow& window);

    void Start(const UID& type, const String& edited, const OptionMap& values, Apply apply);
    /// False from 30 seconds after the last start, because a file server may never answer.
    bool IsBusy() const { return m_Running > 0 && m_Limit.IsRunning(); }
    /// Calls `then` as soon as it is not busy, but not while a modal dialog is open. Replaces an
    /// earlier call that still waits.
    void WhenDone(std::function<void()> then);

private:
    void EndWaiting();

    wxWindow& m_Window;
    int m_Running = 0;
    std::function<void()> m_Then;
    wxTimer m_Limit;
};

}
