// The switch that copies a whole options file to the master.

#include <plonix/jobfactory.h>
#include <plonix/product.h>
#include <plonix/setupoptions.h>
#include <zelk/exception.h>
#include <zelk/inifile.h>

#include "switches.h"

namespace plonix {
namespace {

void CopyProductOption(const UID& type, const String& name, const String& value,
                       WardletRequests& requests)
{
    if (JobFactory::GetProduct(type)->IsDefaultParam(name, value))
        return;

    ProductOptionChanges& changes = requests.productOptions[type];
    changes.values[name] = value;
    changes.keepOthers = false;
}

/// Skips the values that name an unknown section or product.
void CopyValue(const String& section, const String& name, const String& value,
               WardletRequests& requests)
{
    UID type;
    if (section %= o_Distribution) {
        requests.distributionOptions[name] = value;
    } else if (section %= o_Restrictions) {
        requests.restrictions[name] = value.Bool();
    } else if (section %= o_Limit) {
        if (JobFactory::FindType(name, type))
            requests.limits[type] = value.Int();
    } else if (JobFactory::FindType(section, type)) {
        CopyProductOption(type, name, value, requests);
    }
}

}

bool AddFile(SwitchArguments& arguments, WardletRequests& requests)
{
    if (!arguments.Expect(1))
        return false;

    IniFile file;
    try {
        file.Load(Path(arguments.Peek()), /*altFolders=*/true);
    } catch (const Exception& e) {
        return RefuseSwitch(e.Message());
    }

    file.ResetCurrentSection();
    while (file.SetNextSection()) {
        const String section = file.GetCurrentSection();
        for (const auto& [name, value] : file.GetSection(section))
            CopyValue(section, name, value, requests);
    }
    return true;
}

}
