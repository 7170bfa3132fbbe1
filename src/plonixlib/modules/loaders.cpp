#include <plonix/appevents.h>
#include <plonix/jobfactory.h>
#include <plonix/modules.h>
#include <plonix/productevents.h>

#include "base/startup.h"
#include "modules/moduleloader.h"

namespace plonix {
namespace {

/// The order is fixed so that all masters install the same products: of two products with the same
/// type ID, the later one stays.
constexpr const ModuleLoader* k_Loaders[] = {
    &AELoader,
    &FryLoader,
    &GenericLoader,
    &IndigoLoader,
    &MaxLoader,
    &MaxwellLoader,
    &MayaLoader,
    &MRLoader,
    &ModoLoader,
    &NukeLoader,
    &TheaLoader,
    &TestLoader,
    &FTJInfo,
    // Last, so that a module file cannot take the ID of a built-in product.
    &PpxLoader,
};

void LoadModules(InstallDefaultProductsEvt&)
{
    for (const ModuleLoader* loader : k_Loaders)
        loader->Load();
}

void CreateDefaultProduct(CreateDefaultProductEvt& event)
{
    for (const ModuleLoader* loader : k_Loaders) {
        if (auto product = loader->Create(event.className))
            event.product = std::move(product);
    }
}

}

void InstallJobClasses()
{
    for (const ModuleLoader* loader : k_Loaders) {
        for (const ModuleLoader::JobClass& jobClass : loader->classes)
            JobFactory::InstallClass(jobClass.name, jobClass.create, jobClass.autoDetect);
    }
}

void ConnectModules(Receiver& library)
{
    PlonixAppStartupEvt::AddHandler(&library, [](Event&) { InstallJobClasses(); });
    InstallDefaultProductsEvt::AddHandler(&library, LoadModules);
    CreateDefaultProductEvt::AddHandler(&library, CreateDefaultProduct);
}

}
