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
    /// Receives the name of the edited value, all values at that time, and those that follow.
    using Apply = std::function<void(const String& edited, const OptionMap& before,
                                     const OptionMap& changes)>;

    /// Lives as long as the window.
    ValueDetector(wxWindow& window, Apply apply);

    void Start(const UID& type, const String& edited, const OptionMap& values);
    /// False from 30 seconds after the last start, because a file server may never answer.
    bool IsBusy() const { return m_Running > 0 && m_Limit.IsRunning(); }
    /// Calls `then` as soon as it is not busy, but not while a modal dialog is open. Replaces an
    /// earlier call that still waits.
    void WhenDone(std::function<void()> then);

private:
    void OnDetected(const String& edited, const OptionMap& before, const OptionMap& changes);
    void EndWaiting();

    wxWindow& m_Window;
    const Apply m_Apply;
    int m_Running = 0;
    std::function<void()> m_Then;
    wxTimer m_Limit;
};

}
