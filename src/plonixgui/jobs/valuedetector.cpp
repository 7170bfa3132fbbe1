#include "jobs/valuedetector.h"

#include <thread>

#include <wx/runlater.h>
#include <wx/wxplonixdlg.h>

namespace plonix {
namespace {

constexpr int k_LongestWait = 30'000; // milliseconds
constexpr int k_DialogPoll = 100; // milliseconds

}

ValueDetector::ValueDetector(wxWindow& window) : m_Window(window)
{
    m_Window.Bind(wxEVT_IDLE, [this](wxIdleEvent& event) {
        event.Skip();
        ApplyResults();
    });
    m_Limit.Bind(wxEVT_TIMER, [this](wxTimerEvent&) { EndWaiting(); });
}

void ValueDetector::Start(const Detection& detection, Apply apply)
{
    m_IsBusy = true;
    m_Limit.StartOnce(k_LongestWait);
    std::thread([this, window = WindowRef(&m_Window), number = ++m_Latest, detection, apply] {
        const DetectedValues detected = Detect(detection);
        const auto result = [this, number, apply, detected] {
            apply(detected);
            if (number == m_Latest) // and no other one was started
                Stop();
        };
        CallInWindow(window, [this, result] { m_Results.push_back(result); });
    }).detach();
}

void ValueDetector::ApplyResults()
{
    if (wxPlonixDlg::IsModalShown())
        return;
    for (const auto& result : std::exchange(m_Results, {}))
        result();
}

void ValueDetector::Stop()
{
    m_IsBusy = false;
    m_Limit.StartOnce(1); // the call must not run within that of the caller
}

void ValueDetector::WhenDone(std::function<void()> then)
{
    m_Then = std::move(then);
    if (!IsBusy())
        EndWaiting();
}

void ValueDetector::EndWaiting()
{
    m_Limit.Stop();
    // The call may close the window, which must outlive the questions that it asks.
    if (m_Then && (wxPlonixDlg::IsModalShown() || !m_Results.empty())) {
        m_Limit.StartOnce(k_DialogPoll);
        return;
    }
    if (const auto then = std::exchange(m_Then, nullptr))
        then();
}

}
