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
    bool IsBusy() const { return m_Running > 0; }
    /// Calls `then` when everything has been detected, but at the latest after 30 seconds, and not
    /// while a modal dialog is open. Replaces an earlier call that still waits.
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
