#include <plonix/job.h>

namespace plonix {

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

bool Job::Distributor::ConvertChildToParent(Job&, const Job&)
{
    return true;
}

}
