#include <plonix/productdatabase.h>

#include <plonix/damagedfile.h>
#include <plonix/help.h>
#include <plonix/jobfactory.h>
#include <plonix/product.h>
#include <plonix/productevents.h>
#include <zelk/calltrace.h>
#include <zelk/filestream.h>
#include <zelk/guarded.h>
#include <zelk/log.h>

namespace plonix {

namespace {

constexpr unsigned int k_FirstYearWithHelp = 2022;

/// Older files have no header; their version word is that of the first product.
void ReadDatabaseHeader(InStream& in)
{
    unsigned int version = 0;
    in.Get(version);
    if (2000 + (version >> 16 & 0xFF) < k_FirstYearWithHelp) {
        in.SeekToBegin();
        return;
    }

    unsigned int count = 0;
    in.Get(count);
    vector<String> help;
    while (help.size() < count)
        in.Get(help.emplace_back());
    DefaultHelpTexts::SetAll(help);
}

/// Returns false if the file is damaged; `products` then holds those before the damage.
bool ReadDatabase(const Path& file, vector<std::shared_ptr<Product>>& products)
{
    try {
        InFile in(file, /*useAltFolders=*/false, /*bufferSize=*/-1, /*binaryString=*/true);
        ReadDatabaseHeader(in);
        while (!in.EndOfFile())
            products.push_back(SLoadProduct(in));
        return true;
    } catch (const Exception&) {
        LogWarning("Caught Exception while loading Master Product DB: " + file);
        return false;
    }
}

/// Returns true if the whole file was read and there is at least one product.
bool InstallFromDatabase(const Path& file)
{
    // The master rewrites the file whenever a product is installed, so nothing is installed until a
    // damaged file has been copied.
    vector<std::shared_ptr<Product>> products;
    const bool intact = ReadDatabase(file, products);
    if (!intact)
        PreserveDamagedFile(file, "Master Product DB");

    for (const auto& product : products)
        JobFactory::InstallProduct(product);
    return intact && !ProductManager::ListProducts().empty();
}

/// The unknown product types that the current log file already mentions.
class MissingIDs final : public Receiver {
public:
    MissingIDs()
    {
        if (Log::s_GlobalLog)
            Log::s_GlobalLog->FileChanged.Connect(this, &MissingIDs::Clear);
    }

    /// Returns false if the type was already there.
    bool Insert(const UID& type) { return m_Types.Lock()->insert(type).second; }

private:
    void Clear(const Path&) { m_Types.Lock()->clear(); }

    Guarded<set<UID>> m_Types;
};

}

bool SLoadProducts(const Path& file)
{
    _CallEntry here;

    if (File::Exists(file) && InstallFromDatabase(file))
        return false;

    LogInfo("Installing default products");
    InstallDefaultProductsEvt().Trigger();
    return true;
}

void SLogMissingTypeID(const String& text, const UID& type)
{
    static MissingIDs& s_Reported = *new MissingIDs;

    if (s_Reported.Insert(type))
        LogWarning(text + ": " + type.ToString());
}

}
