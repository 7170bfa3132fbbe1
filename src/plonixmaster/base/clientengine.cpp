#include "base/clientengine.h"

#include <plonix/distributionoptions.h>
#include <plonix/enginemessages.h>
#include <plonix/engineoptions.h>
#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/product.h>
#include <plonix/wire.h>
#include <zelk/application.h>
#include <zelk/format.h>
#include <zelk/timeout.h>

namespace plonix {
namespace {

constexpr unsigned int k_EngineHistoryAdded = 0x400f0005;

/// A unit's "GPUs" value lists its devices. A negative number means that it uses none.
vector<String> GPUsOf(const Job& unit)
{
    const String devices = unit.GetParameterString(p_GPUs);
    return devices.Empty() || devices.Int() < 0 ? vector<String>() : StringToStrings(devices);
}

bool IsMaintenanceUnit(const Job& unit)
{
    const auto product = JobFactory::GetProduct(unit.Type());
    return product && product->Queue() == Product::Maintenance;
}

int SaturatingAdd(int a, int b)
{
    using Limits = std::numeric_limits<int>;
    return static_cast<int>(std::clamp<int64>(int64{a} + b, Limits::min(), Limits::max()));
}

std::shared_ptr<EngineHistoryElementMsg> MakeElementMsg(const UID& engine,
                                                        const EngineHistoryElement& element)
{
    const auto message = EngineHistoryElementMsg::Create();
    message->m_EngineID = engine;
    message->m_Time = element.time;
    message->m_JobID = element.id;
    message->m_Text = element.text;
    return message;
}

}

// Booked units

bool ClientEngine::InsertRunningWork(const Job& unit)
{
    const UID id = unit.ID();
    Booking booking{unit.Parent(), unit.CPUs(), unit.RAM(), GPUsOf(unit)};
    const bool maintenance = IsMaintenanceUnit(unit);

    const bool usesGPUs = m_Books.With([&](Books& books) {
        Booking& held = books.units.try_emplace(id, std::move(booking)).first->second;
        held.running = true;
        books.maintenance = maintenance;
        return !held.gpus.empty();
    });
    return usesGPUs && RefreshReadyGPUs();
}

bool ClientEngine::DelRunningWork(const UID& unit)
{
    const auto booking = m_Books.Lock()->units.extract(unit);
    ResetIdleTime(SteadyClock::now());
    return booking && !booking.mapped().gpus.empty() && RefreshReadyGPUs();
}

Engine ClientEngine::WithReadyGPUs(Engine values) const
{
    vector<String> busy;
    for (const auto books = m_Books.Lock(); const auto& [id, booking] : books->units)
        busy.insert(busy.end(), booking.gpus.begin(), booking.gpus.end());

    values.Clear(p_ReadyGPUs);
    if (!busy.empty())
        values.ConsumeGPUs(busy);
    return values;
}

bool ClientEngine::RefreshReadyGPUs()
{
    // Computed on a copy, so that readers never see a booked device as ready.
    const Engine refreshed = WithReadyGPUs(*this);
    if (!refreshed.Has(p_ReadyGPUs))
        return Clear(p_ReadyGPUs);

    const String ready = refreshed.Get(p_ReadyGPUs);
    if (Has(p_ReadyGPUs) && Get(p_ReadyGPUs) == ready)
        return false;
    Set(p_ReadyGPUs, ready);
    return true;
}

void ClientEngine::ReplaceValues(const Engine& sent)
{
    Engine values = WithReadyGPUs(sent);
    values.Set(p_Status, Get(p_Status));
    values.ConformDefaults(); // the client may not know them yet
    Clone(values);
}

void ClientEngine::AddPendingWork(const UID& unit, TimePoint sent)
{
    const auto books = m_Books.Lock();
    if (const auto found = books->units.find(unit); found != books->units.end())
        found->second.pendingSince = std::min(sent, found->second.pendingSince.value_or(sent));
}

void ClientEngine::DelPendingWork(const UID& unit)
{
    const auto books = m_Books.Lock();
    if (const auto found = books->units.find(unit); found != books->units.end())
        found->second.pendingSince.reset();
}

bool ClientEngine::IsUnsent(const UID& unit) const
{
    const auto books = m_Books.Lock();
    const auto found = books->units.find(unit);
    return found != books->units.end() && found->second.pendingSince == TimePoint::max();
}

vector<UID> ClientEngine::TakePendingWork(TimePoint cutoff)
{
    return TakePendingWorkIf(
        [&](const Booking& booking) { return *booking.pendingSince <= cutoff; });
}

vector<UID> ClientEngine::TakeUndeliveredWork(TimePoint cutoff)
{
    return TakePendingWorkIf(
        [&](const Booking& booking) { return !booking.running && *booking.pendingSince > cutoff; });
}

vector<UID> ClientEngine::TakePendingWorkIf(const std::function<bool(const Booking&)>& matches)
{
    vector<UID> taken;
    for (const auto books = m_Books.Lock(); auto& [id, booking] : books->units) {
        if (booking.pendingSince && matches(booking)) {
            booking.pendingSince.reset();
            taken.push_back(id);
        }
    }
    return taken;
}

bool ClientEngine::SetConnectionOf(const UID& unit, const Client& connection)
{
    const auto books = m_Books.Lock();
    const auto found = books->units.find(unit);
    if (found == books->units.end() || !found->second.running)
        return false;

    found->second.connection = connection;
    return true;
}

std::optional<Client> ClientEngine::ConnectionOf(const UID& unit) const
{
    const auto books = m_Books.Lock();
    const auto found = books->units.find(unit);
    if (found == books->units.end() || !found->second.connection)
        return std::nullopt;
    return found->second.connection->lock();
}

set<UID> ClientEngine::GetRunningWork() const
{
    set<UID> running;
    for (const auto books = m_Books.Lock(); const auto& [id, booking] : books->units) {
        if (booking.running)
            running.insert(running.end(), id);
    }
    return running;
}

ClientEngine::Load ClientEngine::GetLoad() const
{
    const auto books = m_Books.Lock();
    Load load;
    for (const auto& [id, booking] : books->units) {
        if (!booking.running)
            continue;
        ++load.units;
        load.cpus = SaturatingAdd(load.cpus, booking.cpus);
        load.ram = SaturatingAdd(load.ram, booking.ram);
    }
    load.maintenance = books->maintenance && load.units > 0;
    return load;
}

bool ClientEngine::IsWorkingOnJob(const UID& job) const
{
    const auto books = m_Books.Lock();
    return std::ranges::any_of(books->units,
                               [&](const auto& unit) { return unit.second.job == job; });
}

// Status

set<UID> ClientEngine::SetOffline(bool asleep)
{
    SetStatus(asleep ? k_Asleep : k_Offline);
    SetInfoPeer(IPPeer());

    const auto books = m_Books.Lock();
    books->idleSince.reset();
    set<UID> lost;
    for (auto& [id, booking] : books->units) {
        if (std::exchange(booking.running, false))
            lost.insert(id);
    }
    return lost;
}

void ClientEngine::ResetIdleTime(TimePoint now)
{
    m_Books.Lock()->idleSince = now;
}

std::optional<TimePoint> ClientEngine::SleepTime() const
{
    const unsigned int minutes = GetIdleSleepTime();
    const auto idleSince = m_Books.Lock()->idleSince;
    if (minutes == 0 || !idleSince)
        return std::nullopt;
    return *idleSince + Timeout(std::chrono::minutes(minutes)).Duration(); // without an overflow
}

// Options for products

map<UID, OptionMap> ClientEngine::TypeOptions() const
{
    return m_TypeOptions.Copy();
}

void ClientEngine::SetTypeOptions(const UID& type, const OptionMap& options)
{
    if (options.empty())
        m_TypeOptions.Lock()->erase(type);
    else
        m_TypeOptions.Lock()->insert_or_assign(type, options);
}

bool ClientEngine::ConformTypeOptions(const UID& type, const OptionMap& defaults)
{
    const auto options = m_TypeOptions.Lock();
    return ConformOptions(*options, type, defaults);
}

// History

std::shared_ptr<EngineHistoryElementMsg> ClientEngine::PushHistoryElement(const String& text,
                                                                          const UID& job)
{
    const EngineHistoryElement element{Time::CurrentTime(), job, text};
    PushHistoryElement(element);
    return MakeElementMsg(ID(), element);
}

void ClientEngine::PushHistoryElement(const EngineHistoryElement& element)
{
    const unsigned int maximum = Distribution()->maxEngineHistoryItems;
    m_History.Lock()->Push(element, maximum);
}

bool ClientEngine::HasHistoryElement(const EngineHistoryElement& element) const
{
    return m_History.Lock()->Contains(element);
}

EngineHistory ClientEngine::History() const
{
    return m_History.Copy().Unpack();
}

std::shared_ptr<EngineHistoryElementMsg> ClientEngine::NewestHistoryElement() const
{
    const auto newest = m_History.Lock()->Newest();
    return newest ? MakeElementMsg(ID(), *newest) : nullptr;
}

// Forms

String ClientEngine::Report() const
{
    map<UID, int> unitsByJob;
    for (const auto books = m_Books.Lock(); const auto& [id, booking] : books->units)
        ++unitsByJob[booking.job];

    String report = "\n\t" + Name() + ": \n\tJobs----";
    for (const auto& [job, count] : unitsByJob)
        report += "\n\t" + job.ToString() + SFormat(": %d", count);
    report += "\n\tWork----";
    for (const UID& unit : GetRunningWork())
        report += "\n\t" + unit.ToString();
    return report + "\n";
}

void ClientEngine::DoPack(OutStream& out) const
{
    ProductOptions options = TypeOptions();
    deque<EngineHistoryElement> history = History();

    Send(out);
    Wire(out, k_PlonixVersion)(options, history);
}

void ClientEngine::DoUnpack(InStream& in, unsigned int version)
{
    Engine values;
    ProductOptions options;
    EngineHistory history;

    values.Read(in);
    Wire wire(in, version);
    wire(options);
    if (version >= k_EngineHistoryAdded)
        wire(history);

    values.SetParent(k_DefaultEngineID);
    Clone(values);
    m_TypeOptions.Exchange(std::move(options));
    m_History.Exchange(PackedEngineHistory(history));
}

void ClientEngine::CopyStoredState(const ClientEngine& other)
{
    Clone(other);
    m_TypeOptions.Exchange(other.TypeOptions());
    m_History.Exchange(other.m_History.Copy());
}

}
