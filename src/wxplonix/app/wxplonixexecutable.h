#pragma once

#include <zelk/executable.h>

namespace plonix {
using namespace zelk;

/// Ends the event loop when the program is asked to stop.
class wxPlonixExecutable : public Executable {
public:
    using Executable::Executable;

    bool OnInterrupt() override;
    /// Level 0 cancels all dialogs and menus and then closes the main window. Thread-safe.
    int Signal(int level) override;
};

}
