#include <wx/runlater.h>

#include <chrono>
#include <deque>
#include <optional>

#include <wx/app.h>
#include <wx/weakref.h>
#include <wx/window.h>

#include <zelk/guarded.h>

#include "base/closedwindow.h"

namespace plonix {
namespace {

struct Call {
    uint64 window;
    std::function<void()> work;
};

/// Never destroyed, because other threads can still finish their work while the program exits.
Guarded<std::deque<Call>>& WaitingCalls()
{
    static auto& calls = *new Guarded<std::deque<Call>>;
    return calls;
}

/// The windows that a WindowRef was made for. Used on the GUI thread only.
class Windows {
public:
    static Windows& Get()
    {
        static Windows& windows = *new Windows;
        return windows;
    }

    uint64 IDOf(wxWindow* window)
    {
        std::erase_if(m_Known, [](const auto& known) { return !known.second; });
        for (const auto& [id, known] : m_Known) {
            if (known == window)
                return id;
        }
        m_Known.emplace(++m_LastID, window);
        return m_LastID;
    }

    /// Returns false if the window has closed.
    bool IsOpen(uint64 id) const
    {
        const auto found = m_Known.find(id);
        return found != m_Known.end() && !IsClosed(found->second);
    }

private:
    Windows() { wxTheApp->Bind(wxEVT_IDLE, &Windows::OnIdle, this); }

    /// Works in short slices, so that the windows stay responsive while many results arrive.
    void OnIdle(wxIdleEvent& event)
    {
        using namespace std::chrono;
        constexpr milliseconds k_Slice{10};

        event.Skip();
        const auto end = steady_clock::now() + k_Slice;
        while (const std::optional<Call> call = TakeCall()) {
            if (IsOpen(call->window))
                call->work();
            if (steady_clock::now() >= end)
                return event.RequestMore();
        }
    }

    static std::optional<Call> TakeCall()
    {
        const auto calls = WaitingCalls().Lock();
        if (calls->empty())
            return {};
        std::optional<Call> call = std::move(calls->front());
        calls->pop_front();
        return call;
    }

    map<uint64, wxWeakRef<wxWindow>> m_Known;
    uint64 m_LastID = 0;
};

}

WindowRef::WindowRef(wxWindow* window) : m_ID(Windows::Get().IDOf(window)) {}

void CallInWindow(const WindowRef& window, std::function<void()> work)
{
    WaitingCalls().Lock()->push_back({window.m_ID, std::move(work)});
    wxWakeUpIdle();
}

}
