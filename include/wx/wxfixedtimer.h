#pragma once

#include <wx/timer.h>

namespace plonix {

/// A timer that may expire without an owner, which the toolkit reports as a programming error.
class wxFixedTimer : public wxTimer {
public:
    using wxTimer::wxTimer;

    void Notify() override
    {
        if (GetOwner())
            wxTimer::Notify();
    }
};

}
