#include "farm/engineinfo.h"

#include <plonix/enginevalues.h>
#include <plonix/failures.h>
#include <zelk/format.h>

#include "farm/refresh.h"
#include "farm/worklist.h"

namespace plonix {
namespace {

/// Returns "1 Worker", "2 Workers" and so on.
String Count(uint64 count, const char* noun)
{
    return SFormat("%llu %s%s", count, noun, count == 1 ? "" : "s");
}

}

EngineValue GetOwnValue(const Engine& engine, const String& name)
{
    return engine.Has(name) ? EngineValue(engine.Get(name, /*inherit=*/false)) : std::nullopt;
}

void SetOwnValue(Engine& engine, const String& name, const EngineValue& value)
{
    if (value)
        engine.Set(name, *value);
    else
        engine.Clear(name);
}

EngineValue GetOwnOption(const ProductOptions& options, const UID& product, const String& name)
{
    const auto values = options.find(product);
    if (values == options.end())
        return std::nullopt;
    const auto found = values->second.find(name);
    return found == values->second.end() ? std::nullopt : EngineValue(found->second);
}

int EngineInfo::RunningWork() const
{
    const int count = static_cast<int>(WorkList::GetEngineCurrentCount(ID()));
    return Enabled() ? count : -count;
}

String EngineInfo::StatusString(Time now) const
{
    const int work = RunningWork();
    if (work < 0)
        return "Disabled: " + Count(-work, "Worker");
    if (work > 0) {
        const String workers = Count(work, "Worker");
        return IsRestricted(now) ? SFormat("Restricted to %u: ", RestrictedCores()) + workers
                                 : workers;
    }

    if (Status() == k_Asleep)
        return "Asleep";
    if (!Online())
        return "Offline";
    if (!Enabled())
        return "Disabled";
    if (!IsRestricted(now))
        return "Enabled";
    const unsigned cores = RestrictedCores();
    return cores > 0 ? SFormat("Restricted to %u", cores) : String("Restricted");
}

String EngineInfo::Restrictions() const
{
    if (!Restricted())
        return {};

    String days = "SMTWTFS";
    for (int day = 0; day < days.Length(); day++) {
        if (!(RestrictedDays() >> day & 1))
            days[day] = '-';
    }
    Time start;
    Time end;
    RestrictedTimes(start, end);
    return Count(RestrictedCores(), "core") + ":  " + days + "  "
        + SFormat("%02lld:%02lld - %02lld:%02lld", start.GetHours(), start.GetMinutes(),
                  end.GetHours(), end.GetMinutes());
}

String EngineInfo::DisplayFailures() const
{
    const Failures::EngineCounts counts = Failures::EngineFailureCounts(ID());
    const String failures = Count(counts.failures, "Failure");
    if (counts.failures == 0)
        return failures;
    return failures + " (" + Count(counts.jobs, "Job") + " " + Count(counts.types, "Product") + ")";
}

// Changes that the master has not reported yet

Engine EngineInfo::GetLatestEngine() const
{
    Engine engine = *this;
    for (const auto& [name, values] : m_SentSettings)
        SetOwnValue(engine, name, values.back());
    return engine;
}

ProductOptions EngineInfo::GetLatestOptions() const
{
    ProductOptions all = m_Options;
    for (const auto& [product, edits] : m_SentOptions) {
        for (const auto& [name, values] : edits) {
            if (const EngineValue& value = values.back())
                all[product][name] = *value;
            else
                all[product].erase(name);
        }
    }
    return all;
}

void EngineInfo::OnSent(const Engine& engine)
{
    const Engine before = GetLatestEngine();
    for (const char* const name : k_EngineSettings) {
        const EngineValue old = GetOwnValue(before, name);
        const EngineValue value = GetOwnValue(engine, name);
        if (value != old)
            m_SentSettings.Add(name, old, value);
    }
}

void EngineInfo::OnSent(const UID& product, const OptionMap& options)
{
    const ProductOptions after{{product, options}};
    const ProductOptions before = GetLatestOptions();
    const auto add = [&](const String& name) {
        const EngineValue old = GetOwnOption(before, product, name);
        const EngineValue value = GetOwnOption(after, product, name);
        if (value != old)
            m_SentOptions[product].Add(name, old, value);
    };
    for (const auto& [name, value] : options)
        add(name);
    if (const auto removed = before.find(product); removed != before.end()) {
        for (const auto& [name, value] : removed->second)
            add(name);
    }
}

void EngineInfo::OnReported()
{
    for (const auto& [name, values] : SentEdits(m_SentSettings))
        m_SentSettings.OnReported(name, GetOwnValue(*this, name));
}

void EngineInfo::OnReported(const UID& product)
{
    const auto sent = m_SentOptions.find(product);
    if (sent == m_SentOptions.end())
        return;
    for (const auto& [name, values] : SentEdits(sent->second))
        sent->second.OnReported(name, GetOwnOption(m_Options, product, name));
}

void EngineInfo::RequestHistory()
{
    if (!std::exchange(m_KeepsHistory, true))
        RequestEngineHistory(ID());
}

}
