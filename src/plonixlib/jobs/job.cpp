#include <plonix/job.h>

#include <plonix/appqueries.h>
#include <plonix/errors.h>
#include <plonix/jobfactory.h>
#include <plonix/product.h>
#include <plonix/rendernames.h>
#include <plonix/stringhelpers.h>
#include <zelk/calltrace.h>
#include <zelk/guarded.h>
#include <zelk/instream.h>
#include <zelk/log.h>
#include <zelk/outstream.h>

#include "base/startup.h"

namespace plonix {
namespace {

constexpr signed char k_JobRevision = 2;

thread_local int s_RawValuesScopes = 0;

/// Messages for each client contain the unit, but one warning is enough.
void WarnOfTooManyImages(const Job& unit)
{
    static auto& s_Warned = *new Guarded<set<UID>>;

    if (s_Warned.Lock()->insert(unit.ID()).second) {
        LogWarning("The list of images of Work '" + unit.Name() + "' {" + unit.ID().ToString()
                   + "} is too long to be sent: leaving it out");
    }
}

/// Leaves out a unit's list of images if the values would be too long with it.
String PackValues(const Job& job)
{
    String values = job.ToString();
    if (values.Length() <= OutStream::k_MaxStringLength || !job.Parent()
        || !job.Has(p_ImageFileList))
        return values;

    WarnOfTooManyImages(job);
    PlonixObject rest(job);
    rest.Clear(p_ImageFileList);
    rest.Set(p_ImagesLeftOut, k_Yes);
    return rest.ToString();
}

String ParentNameOf(const Job& job)
{
    const UID id = job.Parent();
    const auto parent = id ? AppQueries::Current().GetJobByID(id) : nullptr;
    return parent ? parent->Name() : "Unknown Job";
}

bool GetComputedParameter(const Job& job, const String& name, String& value)
{
    if (name %= p_StatusAsString)
        value = job.StatusAsString();
    else if (name %= p_ParentName)
        value = ParentNameOf(job);
    else if (name %= p_JobLocalFolder)
        value = job.GetJobLocalFolder();
    else
        return false;
    return true;
}

}

Job::RawValuesScope::RawValuesScope()
{
    ++s_RawValuesScopes;
}

Job::RawValuesScope::~RawValuesScope()
{
    --s_RawValuesScopes;
}

bool Job::AutoTransformsAreDisabled()
{
    return s_RawValuesScopes > 0;
}

Job::Job() : PlonixObject(/*generateID=*/false) {}

Job::Job(const Job& other)
    : PlonixObject(other),
      InstanceCount(other),
      enable_shared_from_this(other),
      EventProcessStarted(other.EventProcessStarted),
      EventProcessFinished(other.EventProcessFinished),
      m_ProductToken(other.m_ProductToken)
{
}

Job::~Job()
{
    if (m_EventID)
        SetEventHandlers(k_NoEvents);
}

bool Job::GetParameter(const String& name, String& value) const
{
    if (const auto parameter = JobFactory::GetTypeParameterInfo(Type(), name)) {
        value = parameter->Get(*this, name);
        return true;
    }
    return GetDistributor().GetParameter(*this, name, value)
        || GetComputedParameter(*this, name, value);
}

String Job::GetParameterString(const String& name) const
{
    String value;
    GetParameter(name, value);
    return value;
}

bool Job::SetParameter(const String& name, const String& value)
{
    if (name %= p_Type)
        return false;

    const auto parameter = JobFactory::GetTypeParameterInfo(Type(), name);
    if (!parameter)
        return GetDistributor().SetParameter(*this, name, value);

    if (value == parameter->GetDefault())
        Clear(name);
    else
        parameter->Set(*this, value);
    return true;
}

int Job::GetBoolOverride(const String& name) const
{
    const auto parameter = JobFactory::GetTypeParameterInfo(Type(), name);
    return static_cast<int>(parameter ? parameter->BoolOverride_FromString(Get(name))
                                      : BoolOverride::UseOverride);
}

float Job::PercentDone() const
{
    return GetDistributor().PercentDone(*this);
}

bool Job::WorkAvailable() const
{
    return GetDistributor().WorkAvailable(*this);
}

bool Job::IsReadyToSendWork(const Engine& engine) const
{
    return GetDistributor().IsReadyToSendWork(*this, engine);
}

void Job::Copy(const Job& source, bool withDistributor)
{
    const RawValuesScope raw;
    Clone(source);
    if (withDistributor)
        GetDistributor().Copy(*this, source);
}

void Job::UpdateFromParent(const Job& parent)
{
    const auto product = JobFactory::GetProduct(Type());
    if (!product)
        return;

    vector<Values::Entry> updates;
    for (const Values::Entry& entry : parent.GetValues()) {
        const Parameter* parameter = product->FindParam(entry.first);
        if (parameter && !parameter->HasNoParentUpdate())
            updates.push_back(entry);
    }
    Merge(PlonixObject(Snapshot{UID::Null, UID::Null, Values(std::move(updates))}));
}

String Job::OnChildChange(const Job& unit, const String& name, const String& value)
{
    return GetDistributor().OnChildChange(*this, unit, name, value);
}

bool Job::ConvertWorkToParent(const Job& unit)
{
    Copy(unit, /*withDistributor=*/true);
    SetID(UID(/*generate=*/true));
    SetParent(UID::Null);
    return GetDistributor().ConvertChildToParent(*this, unit);
}

void Job::PackObject(OutStream& out) const
{
    const RawValuesScope raw;
    const OutStream::Marker block(out, k_JobRevision);
    out.Put(PackValues(*this));
    GetDistributor().PackObject(*this, out);
}

void Job::UnpackObject(InStream& in, unsigned int version)
{
    _CallEntry here;

    const RawValuesScope raw;
    const InStream::Block block(in);
    if (block.Revision() != k_JobRevision) {
        Exception::Throw("Job", "UnpackObject", FarmErr::UnsupportedVersion,
                         "Unable to read Jobs from Plonix versions prior to 2016");
    }

    // Read from the stream, because the values can exceed the block's 16-bit size.
    String values;
    in.Get(values);

    const PlonixObject before(*this);
    Load(values);
    try {
        GetDistributor().UnpackObject(*this, in, version);
    } catch (...) {
        Clone(before);
        throw;
    }

    // Older programs wrote the null ID for "no dependency".
    if (Get(p_WaitForJobID) == UID::Null.ToString())
        Set(p_WaitForJobID, String::Null);
}

String Job::Distributor::OnChildChange(Job&, const Job&, const String&, const String&)
{
    return {};
}

bool Job::Distributor::IsReadyToSendWork(const Job&, const Engine&) const
{
    return true;
}

bool Job::Distributor::MustWaitForJob(const Job&, const Job&) const
{
    return true;
}

bool Job::Distributor::GetParameter(const Job&, const String&, String&) const
{
    return false;
}

bool Job::Distributor::SetParameter(Job&, const String&, const String&)
{
    return false;
}

void Job::Distributor::PackObject(const Job&, OutStream&) const {}

void Job::Distributor::UnpackObject(Job&, InStream&, unsigned int) {}

void Job::Distributor::Copy(Job&, const Job&) {}

void Job::Distributor::KeepImageNumbers(const Job&, PlonixObject&) const {}

bool Job::Distributor::ConvertChildToParent(Job&, const Job&)
{
    return true;
}

void ReportJobs(FILE* out)
{
    fprintf(out, "%llu Job objects.\n%llu Distributor objcts\n\n", Job::LiveInstances(),
            Job::Distributor::LiveInstances());
}

}
