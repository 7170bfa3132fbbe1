#include <atomic>
#include <utility>

#include <zelk/application.h>
#include <zelk/calltrace.h>

#include <plonix/jobhistory.h>

namespace plonix {
namespace {

/// Adds the live histories to the program's statistics reports. Each history keeps its share of the
/// totals up to date, so a report never reads one that its owner is changing.
struct HistoryReport final : HasSlots<ThreadPolicy::LocalThreaded> {
    static HistoryReport& Instance()
    {
        static auto& report = *new HistoryReport;
        return report;
    }

    HistoryReport()
    {
        if (Application* application = Application::GetApplication())
            application->StatisticsReport.Connect(this, &HistoryReport::Report);
    }

    void Report(FILE* file)
    {
        _DoFTrace(file, "JobHistory objects existing: %llu, Items: %llu\n\n", histories.load(),
                  items.load());
    }

    std::atomic<uint64> histories = 0;
    std::atomic<uint64> items = 0;
};

}

JobHistory::HistoryReporter::HistoryReporter()
{
    ++HistoryReport::Instance().histories;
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
    --HistoryReport::Instance().histories;
}

void JobHistory::HistoryReporter::SetItems(size_t items)
{
    HistoryReport::Instance().items += items - std::exchange(m_Items, items);
}

}
