#include "store/defaultengine.h"

#include <plonix/engine.h>
#include <plonix/jobfactory.h>
#include <plonix/product.h>
#include <plonix/productevents.h>
#include <plonix/secrets.h>
#include <zelk/calltrace.h>
#include <zelk/inifile.h>
#include <zelk/log.h>

#include "base/secretfiles.h"

namespace plonix {
namespace {

constexpr const char* k_EngineSection = "Engine";

set<UID> ProductsDisabledByDefault()
{
    set<UID> disabled;
    for (const UID& type : JobFactory::ListProducts()) {
        if (const auto product = JobFactory::GetProduct(type);
            product && !product->DefaultEnabled())
            disabled.insert(type);
    }
    return disabled;
}

CommonEngine HardCodedEngineDefaults()
{
    constexpr unsigned char k_MondayToFriday = 0b0111110;

    CommonEngine engine;
    engine.SetParent(UID::Null); // or values that equal the current defaults would not be stored
    engine.SetEnabled(true);
    engine.SetUseCores(0);
    engine.Restrict(false);
    engine.RestrictCores(0);
    engine.RestrictDays(k_MondayToFriday);
    engine.RestrictTimes(Time(0, 8, 30, 0, 1), Time(0, 18, 30, 0, 1));
    engine.SetPriority(50);
    engine.SetForceCores(-1);
    engine.SetMinSleepTime(0);
    engine.SetIdleSleepTime(0);
    engine.DisableProducts(ProductsDisabledByDefault());
    return engine;
}

/// The parser accepts any bytes, but a file that we write has keys only below a section header.
bool LooksDamaged(const IniFile& file)
{
    return file.SectionCount() == 0 ? File::Size(file.Filename()) > 0
                                    : file.HasSection(String::Null);
}

void ReplaceSection(IniFile& file, const String& section, const OptionMap& options)
{
    file.ClearSection(section);
    for (const auto& [name, value] : options)
        file.SetValue(section, name, value);
}

}

DefaultEngine::DefaultEngine(const Database& database)
    : m_Database(database),
      m_Saver("DefaultEngineSaver", [this](const UID&) { WriteFile(); })
{
    // A product arrives with its own defaults, and must not undo what an administrator has set.
    ProductInstalledEvt::AddHandler(&m_Receiver, [this](ProductInstalledEvt& event) {
        const UID type = event.product->GetType();
        if (const OptionMap options = ProductDefaults(type); !options.empty())
            ProductManager::SetDefaults(type, options);
    });
}

DefaultEngine::~DefaultEngine()
{
    m_Receiver.DisconnectAll();
}

map<UID, OptionMap> DefaultEngine::ProductDefaults() const
{
    map<UID, OptionMap> defaults = m_State.Lock()->productDefaults;
    std::erase_if(defaults, [](const auto& entry) { return !JobFactory::GetProduct(entry.first); });
    return defaults;
}

OptionMap DefaultEngine::ProductDefaults(const UID& type) const
{
    const auto state = m_State.Lock();
    const auto found = state->productDefaults.find(type);
    return found == state->productDefaults.end() ? OptionMap() : found->second;
}

void DefaultEngine::SaveSettings()
{
    m_State.Lock()->changedSettings = true;
    MarkDirty();
}

void DefaultEngine::SaveProductDefaults(const UID& type, const OptionMap& options)
{
    m_State.With([&](State& state) {
        for (const auto& [name, value] : options)
            state.productDefaults[type][name] = value;
        state.changedProducts.insert(type);
    });
    MarkDirty();
}

void DefaultEngine::Load()
{
    _CallEntry here;

    CommonEngine engine = HardCodedEngineDefaults();
    if (File::Exists(FilePath()))
        ReadFile(engine);
    else
        LogInfo("Engines will use hard-coded default settings");

    CommonEngine::ApplyDefault(engine);
}

bool DefaultEngine::Flush()
{
    return m_Saver.Flush();
}

void DefaultEngine::Clear()
{
    m_Saver.Discard();
    m_State.Exchange({});
    // The next default engine is merged into whatever is registered.
    PlonixObject::Erase(k_DefaultEngineID);
}

void DefaultEngine::EndFullUpdate()
{
    // The primary has sent all of its defaults, so the file's other sections are out of date.
    const vector<UID> types = ProductManager::ListUsableProducts();
    m_State.Lock()->changedProducts.insert(types.begin(), types.end());
    MarkDirty();
}

Path DefaultEngine::FilePath() const
{
    return m_Database.Directory() / "DefaultEngine.ini";
}

void DefaultEngine::ReadFile(CommonEngine& engine)
{
    try {
        IniFile file(FilePath());
        if (LooksDamaged(file)) {
            LogWarning("The default Engine file is damaged: " + FilePath());
            m_Database.CopyAside(FilePath());
        }

        if (file.SetSection(k_EngineSection))
            engine.Load(file);
        else
            LogDebug("DefaultEngine file does not have an Engine section for common engine "
                     "properties");
        for (file.ResetCurrentSection(); file.SetNextSection();) {
            if (UID type; type.FromString(file.GetCurrentSection()))
                ApplyProductSection(type, file.GetSection(file.GetCurrentSection()));
        }
        LogInfo("Loaded default Engine from " + FilePath());
    } catch (const Exception&) {
        LogWarning("Exception reading defaults: Engines will use hard-coded default settings");
    }
}

void DefaultEngine::ApplyProductSection(const UID& type, const OptionMap& section)
{
    if (section.empty())
        return;

    const auto product = ProductManager::SetDefaults(type, section);
    for (const auto& [name, value] : section) {
        if (product && !product->FindParam(name))
            continue;
        m_State.Lock()->productDefaults[type][name] = value;
        LogDebug("... Updated '" + name
                 + "' default to: " + MaskSecret(name, value, product.get()));
    }
}

/// Never replaces a file that cannot be read, because its other sections would be lost.
void DefaultEngine::WriteFile() const
{
    State state = m_State.Copy();
    try {
        IniFile file;
        if (File::Exists(FilePath()))
            file.Load(FilePath());

        if (state.changedSettings) {
            file.ClearSection(k_EngineSection);
            file.InsertSection(k_EngineSection);
            CommonEngine::GetDefault().Save(file);
        }
        for (const UID& type : state.changedProducts)
            ReplaceSection(file, type.ToString(), state.productDefaults[type]);
        file.Save(FilePath(), PermissionsFor(state.productDefaults));
    } catch (const Exception&) {
        LogWarning("Updated default Engine product options could not save the changes to "
                   "persistent storage");
        throw;
    }
    LogInfo("Saved default engine to file: " + FilePath());
}

void DefaultEngine::MarkDirty()
{
    if (m_Database.IsUsed())
        m_Saver.MarkDirty(k_DefaultEngineID);
}

}
