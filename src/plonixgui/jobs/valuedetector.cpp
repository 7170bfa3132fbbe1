#include "jobs/valuedetector.h"

#include <thread>

#include <plonix/jobfactory.h>
#include <wx/runlater.h>
#include <wx/wxplonixdlg.h>
#include <zelk/exception.h>
#include <zelk/log.h>

namespace plonix {
namespace {

constexpr int k_LongestWait = 30'000; // milliseconds
constexpr int k_DialogPoll = 100; // milliseconds

/// Returns the values that detection has changed.
OptionMap DetectChanges(const UID& type, const String& edited, const OptionMap& before)
{
    OptionMap values = before;
    try {
        if (!JobFactory::AutoDetect(type, edited, values))
            return {};
    } catch (const Exception& e) {
        LogWarning("The values that follow from '" + edited
                   + "' could not be detected: " + e.Message());
        return {};
    }
    std::erase_if(values, [&](const auto& value) {
        const auto old = before.find(value.first);
        return old == before.end() ? value.second.Empty() : value.second == old->second;
    });
    return values;
}

}

ValueDetector::ValueDetector(wxWindow& window) : m_Window(window)
{
    m_Limit.Bind(wxEVT_TIMER, [this](wxTimerEvent&) { EndWaiting(); });
}

void ValueDetector::Start(const UID& type, const String& edited, const OptionMap& values,
                          Apply apply)
{
    m_Running++;
    m_Limit.StartOnce(k_LongestWait);
    std::thread([this, window = WindowRef(&m_Window), type, edited, values, apply] {
        const OptionMap changes = DetectChanges(type, edited, values);
        CallInWindow(window, [this, apply, changes] {
            m_Running--;
            apply(changes);
            if (!IsBusy())
                EndWaiting();
        });
    }).detach();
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
    if (m_Then && wxPlonixDlg::IsModalShown()) {
        m_Limit.StartOnce(k_DialogPoll);
        return;
    }
    if (const auto then = std::exchange(m_Then, nullptr))
        then();
}

}
