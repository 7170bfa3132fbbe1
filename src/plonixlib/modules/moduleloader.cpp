#include "modules/moduleloader.h"

#include <plonix/jobfactory.h>
#include <zelk/calltrace.h>
#include <zelk/log.h>
#include <zelk/tokenizer.h>

namespace plonix {

vector<ProductSection> ProductSection::AllOf(IniFile& file)
{
    vector<ProductSection> sections;
    for (file.ResetCurrentSection(); file.SetNextSection();) {
        if (UID type; type.FromString(file.GetCurrentSection()))
            sections.push_back({file, file.GetCurrentSection(), type});
    }
    return sections;
}

String ProductSection::Get(const String& key, const String& fallback) const
{
    return file.GetValue(name, key, fallback);
}

bool ProductSection::GetBool(const String& key, bool fallback) const
{
    return file.GetValue(name, key, fallback);
}

std::shared_ptr<Product> ProductSection::NewProduct(const ProductIdentity& identity) const
{
    const auto product = std::make_shared<Product>(identity.className, type);
    product->SetName(Get("Name", identity.name));
    for (const String& alias : StringTokenizer(Get("Alias", identity.aliases), ',').GetAll())
        product->AddAlias(alias);
    product->SetDefaultEnabled(GetBool("DefaultEnabled", true));
    product->SetHelp(Get("ShortHelp", identity.shortHelp), Get("LongHelp", identity.longHelp));
    return product;
}

void ProductSection::SetDefault(Product& product, const char* parameter,
                                const String& fallback) const
{
    if (MutableParameterInfo row = product.GetMutableParam(parameter))
        row.SetDefault(Get(parameter, fallback));
}

void ModuleLoader::Load() const
{
    _CallEntry here;

    if (customLoad)
        return customLoad();

    IniFile file;
    for (const BuiltInProduct& product : products) {
        file.InsertSection(product.type.ToString());
        if (product.splitFrame)
            file.SetValue("SplitFrame", true);
    }
    if (moduleFile)
        ReadModuleFile(file);
    InstallSections(file);
}

void ModuleLoader::ReadModuleFile(IniFile& file) const
{
    const Path path = File::GetAppDir() / "Modules" / (String(moduleFile) + ".ini");
    try {
        file.ExceptionLevel(LogLevel::Debug);
        file.Load(path, /*altFolders=*/true);
        LogInfo("Loaded " + String(moduleFile) + ".px Products from " + file.Filename());
    } catch (const Exception&) {
        // Module files are optional.
    }
}

void ModuleLoader::InstallSections(IniFile& file) const
{
    for (const ProductSection& section : ProductSection::AllOf(file)) {
        try {
            JobFactory::InstallProduct(Build(section));
        } catch (const Exception& e) {
            LogWarning("Skipped the product " + section.name + ": " + e.what());
        }
    }
}

std::shared_ptr<Product> ModuleLoader::Build(const ProductSection& section) const
{
    const std::shared_ptr<Product> product = createProduct(section);
    product->OverrideDefaults(section.Get("OverrideDefault"));
    product->OverrideFlags(section.Get("OverrideFlags"));
    return product;
}

std::shared_ptr<Product> ModuleLoader::Create(const String& className) const
{
    if (std::ranges::none_of(classes, [&](const JobClass& own) { return className == own.name; }))
        return nullptr;

    IniFile file;
    const UID type(/*generate=*/true);
    file.InsertSection(type.ToString());
    return Build({file, type.ToString(), type, className});
}

}
