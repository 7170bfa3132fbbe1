// Runs any command line, for each packet of frames or once on each engine.

#include <plonix/genericdistributor.h>
#include <plonix/modules.h>
#include <plonix/processjob.h>

#include "modules/moduleloader.h"

namespace plonix {
namespace {

class GenericScriptJob : public ProcessJob {
public:
    String CreateCommandLine(Path&) override { return FormatCommandOf("Command"); }

private:
    Distributor& DoGetDistributor() override { return m_Distributor; }

    GenericDistributor m_Distributor;
};

constexpr ProductIdentity k_GenericIdentity = {
    .className = "Generic Script",
    .name = "Generic Script",
    .aliases = "Generic,Script",
    .shortHelp = "Distribute any commandline",
    .longHelp = "Distribute any custom commandline using Plonix attribute substitution",
};

constexpr ParameterRow k_GenericRows[] = {
    {.name = "Generic Script Settings",
     .type = Parameter::Separator,
     .flags = Parameter::JobParameter,
     .help = "The details about the command you want to run as the work units from this job."},
    {.name = "Command",
     .niceName = "Command to Execute",
     .flags = Parameter::JobParameter | Parameter::Required,
     .help = "Put the command you want dispatched here. You can use standard Plonix variable "
             "subsitution patterns: $(ParameterName)"},
};

constexpr ParameterChange k_GenericChanges[] = {
    {.name = p_Executable, .addFlags = Parameter::NoInputDisplay | Parameter::NoOutputDisplay},
    {.name = p_ShowProcess, .removeFlags = Parameter::Advanced},
};

std::shared_ptr<Product> CreateGenericProduct(const ProductSection& section)
{
    const std::shared_ptr<Product> product = section.NewProduct(k_GenericIdentity);
    AddRows(*product, k_GenericRows);
    SequenceDistributor::FillProduct(*product);
    ProcessJob::FillProduct(*product);
    ChangeRows(*product, k_GenericChanges);

    const String rangeHelp = product->FindParam(p_Range)->GetHelp()
        + " Leave blank to have the Job executed once on every machine in the assigned pool.";
    product->GetMutableParam(p_Range).SetHelp(rangeHelp);
    return product;
}

}

constexpr ModuleLoader GenericLoader = {
    .classes = {{k_GenericIdentity.className, CreateJobOf<GenericScriptJob>}},
    .products = {{k_GenericScriptType}},
    .createProduct = CreateGenericProduct,
};

}
