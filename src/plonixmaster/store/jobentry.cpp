#include "store/jobentry.h"

#include <plonix/commonvalues.h>
#include <plonix/genericdistributor.h>
#include <plonix/jobfactory.h>
#include <plonix/product.h>
#include <zelk/calltrace.h>

#include "base/mastermessages.h"
#include "base/masters.h"
#include "store/jobs.h"
#include "store/timeparameters.h"

namespace plonix {
namespace {

std::shared_ptr<const Job> CopyToPublish(const Job& job)
{
    // Distributors initialise on first use, which must not be left to each copy.
    static_cast<void>(job.WorkAvailable());
    return SDuplicateJob(job, /*copyDistributor=*/true);
}

std::optional<JobIndex::Key> DispatchKeyOf(const Job& job)
{
    const int status = job.Status();
    if (job.IsFinished(status) || job.IsPaused(status))
        return std::nullopt;

    const auto product = JobFactory::GetProduct(job.Type());
    return JobIndex::Key{product ? product->Queue() : Product::GeneralPurpose, job.Pool()};
}

bool AreOfOneClass(const Job& a, const Job& b)
{
    return typeid(a) == typeid(b);
}

}

JobEntry::JobEntry(std::shared_ptr<Job> job) : m_ID(job->ID()), m_Published(CopyToPublish(*job))
{
    const auto state = m_State.Lock();
    state->deleteWhenFinished = state->awaitsEngines = job->Get(p_JobIsDeleted).Bool();
    state->job = std::move(job);
}

LockedJob::LockedJob(Jobs& jobs, std::shared_ptr<JobEntry> entry)
    : m_Jobs(&jobs),
      m_Entry(std::move(entry)),
      m_State(m_Entry->m_State.Lock())
{
}

LockedJob& LockedJob::operator=(LockedJob&& other) noexcept
{
    // The old lock is released while its entry still exists.
    m_State = std::exchange(other.m_State, std::nullopt);
    m_Entry = std::move(other.m_Entry);
    m_Jobs = other.m_Jobs;
    return *this;
}

void LockedJob::Publish()
{
    if (m_Entry->m_Erased)
        return;

    Job& job = **this;
    const auto previous = m_Entry->m_Published.Exchange(CopyToPublish(job));
    if (previous->IsFinished() && !job.IsFinished()) {
        State().finishClaimed = false;
        job.SetEventHandlers(Job::k_AllEvents);
    }
    UpdateIndex();
}

void LockedJob::UpdateIndex()
{
    const auto key = m_Entry->m_Erased ? std::nullopt : DispatchKeyOf(**this);
    if (key != State().key)
        m_Jobs->m_Index.Move(m_Entry, std::exchange(State().key, key), key);

    const bool perEngine =
        !m_Entry->m_Erased && !Shared()->IsFinished() && GenericDistributor::RunsPerEngine(**this);
    if (std::exchange(State().listedPerEngine, perEngine) != perEngine)
        m_Jobs->m_Index.SetPerEngine(m_Entry->ID(), perEngine);

    m_Jobs->m_ChangeCount++;
}

void LockedJob::Save(Relay relay)
{
    if (m_Entry->m_Erased)
        return;

    Publish();
    if (relay == Relay::Yes)
        m_Jobs->m_Masters.Update([&] { return MasterJobMsg::Create(Shared()); });
    if (m_Jobs->m_Database.IsUsed())
        m_Jobs->m_Saver.MarkDirty(m_Entry->ID());
}

void LockedJob::Replace(const Job& job, bool withDistributor)
{
    _CallEntry here;

    std::shared_ptr<Job>& held = State().job;
    const String created = held->Get(p_Created, /*inherit=*/false);
    const UID parent = held->Parent();

    if (AreOfOneClass(*held, job)) {
        held->Copy(job, withDistributor);
    } else {
        // One class's progress under another's product would make the job's file unreadable.
        held = SDuplicateJob(job, withDistributor);
        held->SetEventHandlers(Job::k_AllEvents);
        State().owners.clear();
    }

    TryParsingTimeParameters(*held);
    held->Set(p_Created, created);
    held->SetParent(parent);
    Save(Relay::Yes);
}

bool LockedJob::ModifyParameter(const String& name, String& value)
{
    _CallEntry here;

    if ((name %= p_ID) || (name %= p_Parent))
        return false;

    TryParsingTimeParameter(**this, name, value);
    if (!Shared()->SetParameter(name, value))
        return false;
    StoreCommonValues(**this); // a value that equals the default was removed

    Save(Relay::No);
    if (!m_Entry->m_Erased) {
        m_Jobs->m_Masters.Update(
            [&] { return MasterJobParameterMsg::Create(m_Entry->ID(), name, value); });
    }
    return true;
}

std::shared_ptr<Job> LockedJob::GetNextChildJob(const Engine& engine)
{
    _CallEntry here;

    std::shared_ptr<Job> unit = Shared()->GetDistributor().GetNextChildJob(**this, engine);
    if (unit) {
        m_Jobs->m_Index.AddUnit(unit->ID(), m_Entry->ID());
        AddOwner(unit->ID());
    }
    Publish();
    return unit;
}

bool LockedJob::ChildJobStarted(const Job& unit, const Engine& engine)
{
    _CallEntry here;

    if (IsOwner(unit.ID()))
        return true;

    m_Jobs->m_Index.AddUnit(unit.ID(), m_Entry->ID());
    const bool accepted = Shared()->GetDistributor().ChildJobStarted(**this, unit, engine);
    if (accepted) {
        AddOwner(unit.ID());
        // This was not stored if an earlier version sent the unit, or if the disk was full.
        Shared()->Set(p_JobHasBegun, "1");
    }
    Save(Relay::Yes);
    return accepted;
}

String LockedJob::ChildJobFinished(const Job& unit)
{
    _CallEntry here;

    String finished = Shared()->GetDistributor().ChildJobFinished(**this, unit);
    Save(Relay::Yes);
    return finished;
}

String LockedJob::ModifyChildParameter(const Job& unit, const String& name, const String& value)
{
    String changed = Shared()->OnChildChange(unit, name, value);
    if (!changed.Empty())
        Save(Relay::Yes);
    return changed;
}

void LockedJob::AddOwner(const UID& unit)
{
    State().owners.insert(unit);
    State().finishClaimed = false;
}

bool LockedJob::IsOwner(const UID& unit) const
{
    return State().owners.contains(unit);
}

void LockedJob::RemoveOwner(const UID& unit)
{
    State().owners.erase(unit);
}

size_t LockedJob::OwnerCount() const
{
    return State().owners.size() + State().awaitsEngines;
}

void LockedJob::DeleteWhenFinished()
{
    State().deleteWhenFinished = true;
}

bool LockedJob::IsDeleteWhenFinished() const
{
    return State().deleteWhenFinished;
}

bool LockedJob::ClaimFinish()
{
    return !std::exchange(State().finishClaimed, true);
}

void LockedJob::AwaitEngines()
{
    State().awaitsEngines = true;
}

void LockedJob::AdoptUnit(const UID& unit)
{
    if (!State().awaitsEngines)
        return;

    m_Jobs->m_Index.AddUnit(unit, m_Entry->ID());
    AddOwner(unit);
}

bool LockedJob::EndWaitForEngines()
{
    return std::exchange(State().awaitsEngines, false);
}

void LockedJob::Erase()
{
    _CallEntry here;

    if (m_Entry->m_Erased.exchange(true))
        return;

    UpdateIndex();
    m_Jobs->m_Masters.Update([&] { return MasterEraseJobMsg::Create(m_Entry->ID()); });
    m_Jobs->QueueDeletion(m_Entry);
}

}
