#pragma once

#include <functional>

#include <zelk/types.h>

class wxWindow;

namespace plonix {
using namespace zelk;

/// Names a window on other threads, which must not use the pointer. Create it on the GUI thread.
class WindowRef {
public:
    explicit WindowRef(wxWindow* window);

private:
    friend void CallInWindow(const WindowRef& window, std::function<void()> work);

    uint64 m_ID;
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
