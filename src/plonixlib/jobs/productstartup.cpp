#include <plonix/appevents.h>
#include <plonix/appqueries.h>
#include <plonix/jobfactory.h>
#include <plonix/productevents.h>
#include <zelk/application.h>
#include <zelk/libstatic.h>

#include "model/handlertable.h"

namespace plonix {
namespace {

/// Connects the product table to the application's events and to its statistics report.
class ProductStartup : public LibStatic, public Receiver {
public:
    ProductStartup() : LibStatic("ProductManager") {}

private:
    // The modules connect earlier, when the library loads, so a product file can replace one of
    // their built-in products.
    void OnLibStartup(CommandLine&) override
    {
        InstallDefaultProductsEvt::AddHandler(this,
                                              [](Event&) { JobFactory::LoadDefaultProducts(); });

        // A worker's units keep running without a master, and need their products' parameters. A
        // master resets the products itself, once it has saved its data.
        const AppQueries& program = AppQueries::Current();
        if (!program.IsAnEngine() && !program.IsMasterComponentProcess()) {
            MessengerDisconnectedEvt::AddHandler(this,
                                                 [](Event&) { ProductManager::ResetProducts(); });
        }

        Application::GetApplication()->StatisticsReport.Connect(this, &ProductStartup::Report);
    }

    void Report(FILE* out)
    {
        _DoFTrace(out, "%llu Proucts with %llu Parameters (%llu mutable)\n",
                  Product::LiveInstances(), Parameter::LiveInstances(),
                  MutableParameterInfo::LiveInstances());
        _DoFTrace(out, "%zu Get Handlers, %zu Set Handlers\n\n",
                  GetHandlers::Instance().Names().size(), SetHandlers::Instance().Names().size());
    }
};

[[maybe_unused]] const auto& s_ProductStartup = *new ProductStartup;

}
}
