// The switches that export, install and remove products.

#include <plonix/jobfactory.h>
#include <plonix/productmessages.h>
#include <zelk/filestream.h>
#include <zelk/log.h>

#include "switches.h"
#include "tools/output.h"
#include "tools/productexport.h"

namespace plonix {
namespace {

// The functions here return an error message, which is empty if they succeed.

String CheckArguments(const SwitchArguments& arguments, size_t count)
{
    const bool missing = arguments.Remaining() < count || arguments.Peek().StartsWith("-");
    return missing ? "Not enough arguments" : k_Empty;
}

/// For arguments that start with a product.
String CheckProductArguments(const SwitchArguments& arguments, size_t count)
{
    const String error = CheckArguments(arguments, count);
    return error.Empty() && arguments.Peek().Empty() ? "You must supply a product name" : error;
}

String WriteProduct(const Product& product, Path file)
{
    if (file.Extension().Empty())
        file += ".json";
    try {
        ReplaceFile(file,
                    [&](OutFile& out) { out.Put(ExportProduct(product, /*readable=*/false)); });
        return {};
    } catch (const Exception& e) {
        return file + ": " + ReasonFor(e);
    }
}

String Export(SwitchArguments& arguments)
{
    if (const String error = CheckProductArguments(arguments, 2); !error.Empty())
        return error;
    const String name = arguments.Take();
    if (arguments.Peek().Empty())
        return "File does not exist: ";
    const Path file = arguments.Take();

    UID type;
    if (!JobFactory::FindType(name, type))
        return "Product not installed: " + name;
    const auto product = JobFactory::GetProduct(type);
    if (!product) {
        return "Internal error: could not get product handle for product: " + name + " - "
            + type.ToString();
    }
    return WriteProduct(*product, file);
}

String Import(SwitchArguments& arguments, WardletRequests& requests)
{
    if (const String error = CheckArguments(arguments, 1); !error.Empty())
        return error;

    const Path file = arguments.Take();
    if (!File::Exists(file))
        return "Filename does not exist: " + file;
    const std::shared_ptr<const Product> product = SLoadProductFile(file);
    if (!product)
        return "Failed to load product file: " + file;

    requests.productMessages.push_back(ProductMsg::Create(product));
    return {};
}

String Remove(SwitchArguments& arguments, WardletRequests& requests)
{
    if (const String error = CheckProductArguments(arguments, 1); !error.Empty())
        return error;

    // The null ID makes the master restore its default products.
    const String name = arguments.Take();
    UID type;
    if (name != UID::Null.ToString() && !JobFactory::FindType(name, type))
        return "Product not installed: " + name;

    requests.productMessages.push_back(RemoveProductMsg::Create(type));
    return {};
}

void ReportProductError(const char* prefix, const String& error, WardletRequests& requests)
{
    if (error.Empty())
        return;
    requests.failed = true;
    LogError(prefix + error);
    PrintLine(prefix + error);
}

}

bool PrepareExport(SwitchArguments& arguments, WardletRequests& requests)
{
    ReportProductError("Could not export product: ", Export(arguments), requests);
    return true;
}

bool PrepareImport(SwitchArguments& arguments, WardletRequests& requests)
{
    ReportProductError("Could not import product: ", Import(arguments, requests), requests);
    return true;
}

bool PrepareRemove(SwitchArguments& arguments, WardletRequests& requests)
{
    ReportProductError("", Remove(arguments, requests), requests);
    return true;
}

}
