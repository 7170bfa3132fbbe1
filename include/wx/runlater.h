#pragma once

#include <functional>
#include <memory>

class wxWindow;

namespace plonix {

/// Names a window on other threads, without keeping it alive.
///
/// Create it on the GUI thread; copy, move and destroy it on any thread.
class WindowRef {
public:
    explicit WindowRef(wxWindow* window);

private:
    class Target;
    friend void CallInWindow(const WindowRef& window, std::function<void()> work);

    std::shared_ptr<Target> m_Target;
};

/// Calls `work` on the GUI thread, or drops it if the window has closed by then. Calls run in the
/// order of this function's calls, while the GUI thread has no other events to handle.
///
/// Thread-safe:
///     StartThread([window = WindowRef(this), this] {
///         auto found = Search();
///         CallInWindow(window, [this, found] { Show(found); });
///     });
void CallInWindow(const WindowRef& window, std::function<void()> work);

}
