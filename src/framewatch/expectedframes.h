#pragma once

#include <plonix/framenumbering.h>

namespace plonix {

class Job;

/// Returns the files that "UserRange" selects.
ExpectedFrames ListExpectedFrames(const Job& job);

/// The numbers of the files that jobs have yet to write, or may still be writing.
class UnfinishedFiles {
public:
    void Add(const Job& job);
    /// Adds the files of a unit of work.
    void AddUnit(const Job& unit);
    bool Has(int number) const { return m_All || m_Numbers.has(number); }

private:
    FrameSet m_Numbers;
    bool m_All = false;
};

}
