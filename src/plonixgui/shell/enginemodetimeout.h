#pragma once

#include <zelk/time.h>

namespace plonix {
using namespace zelk;

/// Decides when an unused client leaves its machine to rendering. Only clients that have started the
/// local worker do.
class EngineModeTimeout {
public:
    /// The user is active: the full period starts over.
    void Reset(Time now);
    /// Nothing expires while a modal dialog is open. Reset ends that.
    void Suspend() { m_Deadline = Time(); }
    /// Returns true once when the period has expired.
    bool HasExpired(Time now);

private:
    Time m_Deadline; // zero while off
};

}
