#include <plonix/appevents.h>
#include <plonix/appqueries.h>
#include <plonix/jobfactory.h>
#include <plonix/product.h>
#include <plonix/productevents.h>

#include "base/startup.h"
#include "model/handlertable.h"

namespace plonix {

void ConnectProducts(Receiver& library)
{
    InstallDefaultProductsEvt::AddHandler(&library,
                                          [](Event&) { JobFactory::LoadDefaultProducts(); });

    // A worker's units keep running without a master, and need their products' parameters. A master
    // resets the products itself, once it has saved its data.
    const AppQueries& program = AppQueries::Current();
    if (program.IsAnEngine()) {
        // Products can have been removed while the worker was away.
        MessengerConnectedEvt::AddHandler(&library,
                                          [](Event&) { ProductManager::BeginReplacement(); });
    } else if (!program.IsMasterComponentProcess()) {
        MessengerDisconnectedEvt::AddHandler(&library,
                                             [](Event&) { ProductManager::ResetProducts(); });
    }
}

void ReportProducts(FILE* out)
{
    _DoFTrace(out, "%llu Proucts with %llu Parameters (%llu mutable)\n", Product::LiveInstances(),
              Parameter::LiveInstances(), MutableParameterInfo::LiveInstances());
    _DoFTrace(out, "%zu Get Handlers, %zu Set Handlers\n\n", GetHandlers::Instance().Names().size(),
              SetHandlers::Instance().Names().size());
}

}
