#include "model/enginehandlers.h"

#include <plonix/appevents.h>
#include <plonix/appqueries.h>
#include <plonix/parametervalues.h>
#include <plonix/plonixobject.h>
#include <plonix/product.h>
#include <plonix/productmanager.h>
#include <zelk/format.h>
#include <zelk/platform.h>

#include "base/startup.h"

namespace plonix {
namespace {

String FormatEngineMemory(const PlonixObject& engine, const String& name)
{
    const String value = engine.Get(name);
    const uint64 megabytes = value.Uint64();
    const auto inUnitsOf = [&](uint64 size, const char* unit) {
        return SFormat("%llu.%02llu %s", megabytes / size, megabytes % size * 100 / size, unit);
    };

    if (megabytes > 1'000'000)
        return inUnitsOf(1 << 20, "TB");
    if (megabytes > 1000)
        return inUnitsOf(1 << 10, "GB");
    return value + " MB";
}

String FormatEngineVersion(const PlonixObject& engine, const String& name)
{
    return VER_STRING(engine.Get(name).Uint());
}

String FormatEngineProducts(const PlonixObject& engine, const String& name)
{
    vector<String> names;
    for (const UID& type : StringToUIDSet(engine.Get(name))) {
        if (const auto product = ProductManager::GetProduct(type))
            names.push_back(product->Name());
    }
    return JoinStrings(names, ", ");
}

String FormatEnginePools(const PlonixObject& engine, const String& name)
{
    const AppQueries& app = AppQueries::Current();

    String pools = app.GetPoolName(engine.ID());
    for (const UID& pool : StringToUIDSet(engine.Get(name)))
        AppendSeparated(pools, " > ", app.GetPoolName(pool));
    if (const String wholeFarm = app.GetPoolName(UID::Null); !(wholeFarm %= "none"))
        AppendSeparated(pools, " > ", wholeFarm);
    return pools;
}

void InstallEngineHandlers(PlonixAppStartupEvt&)
{
    Product::InstallGetHandler(k_MemoryHandler, FormatEngineMemory);
    Product::InstallGetHandler(k_VersionHandler, FormatEngineVersion);
    Product::InstallGetHandler(k_ProductsHandler, FormatEngineProducts);
    Product::InstallGetHandler(k_PoolsHandler, FormatEnginePools);
}

}

void ConnectEngineHandlers(Receiver& library)
{
    PlonixAppStartupEvt::AddHandler(&library, InstallEngineHandlers);
}

}
