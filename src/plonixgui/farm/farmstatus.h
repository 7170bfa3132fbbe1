#pragma once

#include <zelk/string.h>

namespace plonix {
using namespace zelk;

/// The counts of engines, jobs and units of work that the status bar shows. For the GUI thread only.
class FarmStatus {
public:
    FarmStatus() = delete;

    enum Part { Engines = 1, Jobs = 2, Work = 4, All = Engines | Jobs | Work };

    static void MarkChanged(Part part);
    /// Returns true if the text has changed since the last call.
    static bool Update();
    static String GetText();
    /// Empties the text until the next change.
    static void Clear();
};

}
