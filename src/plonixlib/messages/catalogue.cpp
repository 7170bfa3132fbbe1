#include "catalogue.h"

#include <plonix/archivemessages.h>
#include <plonix/clientmessages.h>
#include <plonix/dispatchmessages.h>
#include <plonix/enginemessages.h>
#include <plonix/filemessages.h>
#include <plonix/infomessages.h>
#include <plonix/jobmessages.h>
#include <plonix/machinemessages.h>
#include <plonix/poolmessages.h>
#include <plonix/productmessages.h>
#include <plonix/settingmessages.h>
#include <plonix/workmessages.h>

namespace plonix {
namespace {

template <class T>
constexpr CatalogueEntry EntryOf()
{
    return {T::TYPE(), MessageAllocator::Of<T>()};
}

constexpr CatalogueEntry k_Catalogue[] = {
    EntryOf<ClientConnectMsg>(),
    EntryOf<MasterInfoMsg>(),
    EntryOf<KeepAliveMsg>(),
    EntryOf<ClientDisconnectMsg>(),
    EntryOf<ShutdownMsg>(),
    EntryOf<RequestFailedMsg>(),

    EntryOf<MachineMsg>(),
    EntryOf<StopPlonixOnNodeMsg>(),
    EntryOf<ExecuteCommandMsg>(),
    EntryOf<LogDumpMsg>(),
    EntryOf<MasterResignMsg>(),

    EntryOf<SyncHelpMsg>(),
    EntryOf<ProductMsg>(),
    EntryOf<EndProductsMsg>(),
    EntryOf<RemoveProductMsg>(),

    EntryOf<GetPoolsMsg>(),
    EntryOf<PoolMsg>(),
    EntryOf<DeletePoolMsg>(),

    EntryOf<PathTranslationsMsg>(),
    EntryOf<MasterDefaultStartupMsg>(),
    EntryOf<MasterLogsMsg>(),
    EntryOf<GetMasterOptionsMsg>(),
    EntryOf<SetMasterOptionsMsg>(),
    EntryOf<GetMasterLimitsMsg>(),
    EntryOf<SetMasterLimitsMsg>(),
    EntryOf<GetMasterRestrictionsMsg>(),
    EntryOf<SetMasterRestrictionsMsg>(),

    EntryOf<EngineMsg>(),
    EntryOf<EngineDisconnectMsg>(),
    EntryOf<EngineConnectMsg>(),
    EntryOf<EngineOptionsMsg>(),
    EntryOf<DefaultEngineOptionsMsg>(),
    EntryOf<GetDefaultEngineMsg>(),
    EntryOf<DefaultEngineMsg>(),
    EntryOf<ResetEngineFailuresMsg>(),
    EntryOf<RemoveEngineMsg>(),
    EntryOf<EngineHistoryElementMsg>(),
    EntryOf<EngineHistoryMsg>(),

    EntryOf<JobMsg>(),
    EntryOf<FinishedJobMsg>(),
    EntryOf<DeleteJobMsg>(),
    EntryOf<JobParameterMsg>(),
    EntryOf<JobHistoryMsg>(),

    EntryOf<StartWorkMsg>(),
    EntryOf<StartedWorkMsg>(),
    EntryOf<AssignedWorkMsg>(),
    EntryOf<FirstWorkStartedMsg>(),
    EntryOf<ProcessingWorkMsg>(),
    EntryOf<FinishedWorkMsg>(),
    EntryOf<WorkParameterChangedMsg>(),
    EntryOf<WorkHistoryElementMsg>(),
    EntryOf<StopWorkMsg>(),
    EntryOf<StopAllWorkMsg>(),
    EntryOf<UsurpWorkMsg>(),

    EntryOf<GetJobInfoMsg>(),
    EntryOf<GetEngineInfoMsg>(),
    EntryOf<QueryJobsMsg>(),
    EntryOf<StartJobInfoMsg>(),
    EntryOf<EndJobInfoMsg>(),
    EntryOf<StartEngineInfoMsg>(),
    EntryOf<EndEngineInfoMsg>(),
    EntryOf<FollowJobMsg>(),
    EntryOf<FollowEngineMsg>(),
    EntryOf<NotifyOnEventMsg>(),

    EntryOf<GetZjobsMsg>(),
    EntryOf<ZjobsStartMsg>(),
    EntryOf<ZjobsMsg>(),
    EntryOf<ZjobsEndMsg>(),
    EntryOf<ReviveJobMsg>(),
    EntryOf<DeleteZjobMsg>(),

    EntryOf<GetFailureArchiveMsg>(),
    EntryOf<FailureArchiveMsg>(),
    EntryOf<ResetJobFailuresMsg>(),
    EntryOf<ReportJobStatusMsg>(),
    EntryOf<WatchJobDispatchMsg>(),
    EntryOf<WatchEngineDispatchMsg>(),
    EntryOf<DispatchResultMsg>(),

    EntryOf<FileRequestMsg>(),
};

}

std::span<const CatalogueEntry> MessageCatalogue()
{
    return k_Catalogue;
}

}
