#pragma once

#include <plonix/job.h>
#include <plonix/parameterrows.h>
#include <plonix/product.h>
#include <zelk/inifile.h>

namespace plonix {

/// What a product is called unless its section of the module file says otherwise.
struct ProductIdentity {
    const char* className;
    const char* name;
    const char* aliases = k_Empty; // separated by commas
    const char* shortHelp = k_Empty;
    const char* longHelp = k_Empty;
};

/// The section of a module file that describes one product. Every key is optional, and a built-in
/// product needs no file at all.
struct ProductSection {
    IniFile& file;
    String name;
    UID type;
    /// The class that a product editor asked for; empty while the default products are installed.
    String requestedClass = {};

    /// Returns the sections whose names are IDs, in the order of their names.
    static vector<ProductSection> AllOf(IniFile& file);

    String Get(const String& key, const String& fallback = {}) const;
    bool GetBool(const String& key, bool fallback) const;

    /// Returns a product without parameters, with the name, aliases, help and "DefaultEnabled".
    std::shared_ptr<Product> NewProduct(const ProductIdentity& identity) const;
    /// Sets a parameter's default to the key of the same name, or else to `fallback`.
    void SetDefault(Product& product, const char* parameter, const String& fallback) const;
};

/// Plugs a job type into the library. A module defines one of these as a constant, and is listed in
/// loaders.cpp.
struct ModuleLoader {
    struct JobClass {
        const char* name;
        std::shared_ptr<Job> (*create)(const UID& type);
        void (*autoDetect)(const UID& type, const String& changed, OptionMap& values) = nullptr;
    };

    struct BuiltInProduct {
        UID type;
        bool splitFrame = false; // presets the key "SplitFrame"
    };

    /// "Nuke" reads "Modules/Nuke.ini" in the program's directory. Null for no file.
    const char* moduleFile = nullptr;
    std::initializer_list<JobClass> classes;
    std::initializer_list<BuiltInProduct> products = {};
    /// "OverrideDefault" and "OverrideFlags" are applied to the result.
    std::shared_ptr<Product> (*createProduct)(const ProductSection& section);
    /// Replaces Load, for a module that finds its products differently.
    void (*customLoad)() = nullptr;

    /// Installs the built-in products, and those of the module file in the order of their names.
    void Load() const;
    /// Returns a new product with a new type ID, or null if the class is not one of this module's.
    std::shared_ptr<Product> Create(const String& className) const;

    // The steps of Load.

    /// Adds the module file's sections. A missing or unreadable file adds nothing.
    void ReadModuleFile(IniFile& file) const;
    /// Installs a product for each section whose name is an ID. One that fails is skipped.
    void InstallSections(IniFile& file) const;
    std::shared_ptr<Product> Build(const ProductSection& section) const;
};

template <class JobType>
std::shared_ptr<Job> CreateJobOf(const UID&)
{
    return std::make_shared<JobType>();
}

// The modules

extern const ModuleLoader AELoader;
extern const ModuleLoader FryLoader;
extern const ModuleLoader GenericLoader;
extern const ModuleLoader IndigoLoader;
extern const ModuleLoader MaxLoader;
extern const ModuleLoader MaxwellLoader;
extern const ModuleLoader MayaLoader;
extern const ModuleLoader MRLoader;
extern const ModuleLoader ModoLoader;
extern const ModuleLoader NukeLoader;
extern const ModuleLoader TheaLoader;
extern const ModuleLoader FTJInfo;
extern const ModuleLoader PpxLoader;
extern const ModuleLoader TestLoader;

}
