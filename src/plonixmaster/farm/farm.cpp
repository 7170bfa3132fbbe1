#include "farm/farm.h"

#include <plonix/distributionoptions.h>
#include <plonix/failures.h>
#include <zelk/log.h>

#include "base/mastermessages.h"

namespace plonix {

Farm::Farm(Host& host, Database database) : host(host), database(std::move(database))
{
    RegisterMasterMessages();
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
    products.ResumeRemovals();
    Failures::Load();
}

bool Farm::Flush()
{
    bool saved = true;
    for (Store* store : Stores())
        saved &= store->Flush();
    Failures::Flush();
    SaveUnwrittenOptions();
    return saved;
}

void Farm::ClearData()
{
    LogStatus("XXXXXXXXXXXXXX      Cleared All Data      XXXXXXXXXXXXXX");
    dispatcher.Clear(); // first, because it ends units
    Flush();
    masterInfo.Exchange({});
    work.Clear();
    failureStreaks.Clear();
    lostWork.Clear();
    undeliveredWork.Exchange({});
    for (Store* store : Stores())
        store->Clear();
}

}
