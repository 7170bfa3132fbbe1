#include "farm/farm.h"

#include <plonix/failures.h>
#include <zelk/log.h>

#include "base/mastermessages.h"
#include "handlers/handlers.h"
#include "lifecycle/eventsenders.h"
#include "settings/settings.h"

namespace plonix {
namespace {

/// Jobs whose product was unknown can be loaded once it has been installed.
void LoadJobsOfNewProducts(Farm& farm)
{
    if (farm.role < Role::WaitingForClients)
        return;

    for (const UID& id : farm.jobs.Rescan())
        AnnounceLoadedJob(farm, id);
}

}

Farm::Farm(Host& host, Database database)
    : host(host),
      database(std::move(database)),
      products(this->database, host, [this] { LoadJobsOfNewProducts(*this); })
{
    RegisterMasterMessages();
    InstallHandlers(*this);
}

Farm::~Farm()
{
    eventReceiver.DisconnectAll();
    Flush();
}

vector<Store*> Farm::Stores()
{
    return {&products, &defaultEngine, &engines, &pools, &jobs};
}

void Farm::LoadData()
{
    LogStatus("Loading data from: " + database.Directory());
    for (Store* store : Stores()) {
        if (store != &products)
            store->Load();
    }
    Failures::Load();
}

void Farm::Flush()
{
    for (Store* store : Stores())
        store->Flush();
    Failures::Flush();
    SaveUnwrittenOptions();
}

void Farm::ClearData()
{
    LogStatus("XXXXXXXXXXXXXX      Cleared All Data      XXXXXXXXXXXXXX");
    Flush();
    masterInfo.Exchange({});
    work.Clear();
    lostWork.Clear();
    dispatcher.Clear();
    for (Store* store : Stores())
        store->Clear();
}

}
