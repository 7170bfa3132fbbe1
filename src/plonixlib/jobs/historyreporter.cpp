#include <atomic>
#include <utility>

#include <zelk/calltrace.h>

#include <plonix/jobhistory.h>

#include "base/startup.h"

namespace plonix {
namespace {

// The totals of the live histories. Each history keeps its share up to date, so a report never reads
// one that its owner is changing.
constinit std::atomic<uint64> s_Histories = 0;
constinit std::atomic<uint64> s_Items = 0;

}

void ReportHistories(FILE* out)
{
    _DoFTrace(out, "JobHistory objects existing: %llu, Items: %llu\n\n", s_Histories.load(),
              s_Items.load());
}

JobHistory::HistoryReporter::HistoryReporter()
{
    ++s_Histories;
}

JobHistory::HistoryReporter::HistoryReporter(const HistoryReporter& other) : HistoryReporter()
{
    SetItems(other.m_Items);
}

JobHistory::HistoryReporter& JobHistory::HistoryReporter::operator=(const HistoryReporter& other)
{
    SetItems(other.m_Items);
    return *this;
}

JobHistory::HistoryReporter::~HistoryReporter()
{
    SetItems(0);
    --s_Histories;
}

void JobHistory::HistoryReporter::SetItems(size_t items)
{
    s_Items += items - std::exchange(m_Items, items);
}

}
