#pragma once

#include <zelk/autohandle.h>

namespace zelk {

/// Makes the kernel kill a process group when this process dies, even by SIGKILL.
///
/// This process holds both ends of a pipe. When it dies, the kernel closes one end and signals the
/// owner of the other, and that signal is set to SIGKILL. PR_SET_PDEATHSIG is no substitute: it
/// reaches only the direct child, and it fires when the starting thread exits.
///
/// Not thread-safe.
class Lifeline {
public:
    /// Throws a std::system_error.
    Lifeline();
    /// Closes the pipe without killing anything.
    ~Lifeline();
    Lifeline(const Lifeline&) = delete;
    Lifeline& operator=(const Lifeline&) = delete;

    /// `end` is 0 or 1. The group to kill must be made the owner of both ends, with F_SETOWN.
    int Descriptor(int end) const { return m_Ends[end].Get(); }

private:
    _AutoHandle m_Ends[2];
};

}
