#include <plonix/help.h>

#include <plonix/appqueries.h>
#include <plonix/stringhelpers.h>
#include <zelk/guarded.h>
#include <zelk/log.h>

namespace plonix {
namespace {

/// Both tables map IDs to help strings.
struct HelpTables {
    OptionMap master;
    OptionMap local;
    bool masterChanged = true;
};

Guarded<HelpTables>& TheHelpTables()
{
    static auto& tables = *new Guarded<HelpTables>;
    return tables;
}

/// Product files and other programs hold these IDs, so the arithmetic must never change.
String DeriveHelpID(const String& text)
{
    constexpr int k_IDDigits = 10;
    constexpr uint64 k_Modulus = 0x60000000001;

    if (text.Length() < k_IDDigits)
        return text;

    uint64 hash = 0;
    uint64 weight = 1;
    for (const char c : std::string_view(text.c_str())) {
        const int64 digit = static_cast<signed char>(c) - 31;
        hash = (hash + weight * static_cast<uint64>(digit)) % k_Modulus;
        weight = weight * 71 % k_Modulus;
    }
    return String().AppendHex(hash, k_IDDigits);
}

void LogHelpText(const char* before, const String& id, const char* after, const String& text)
{
    if (WouldLog(LogLevel::Debug))
        LogDebug(String("[[ HELP ]] ") + before + id + after + text);
}

}

String DefaultHelpTexts::TextToId(const String& text)
{
    if (text.Empty())
        return text;

    const bool isMaster = AppQueries::Current().IsTheMaster();
    const String id = DeriveHelpID(text);
    const bool registered = TheHelpTables().With([&](HelpTables& tables) {
        const bool isID = tables.local.contains(text) || tables.master.contains(text);
        if (isID || (!isMaster && !tables.master.empty()))
            return false;
        (isMaster ? tables.master : tables.local)[id] = text;
        tables.masterChanged |= isMaster;
        return true;
    });
    if (!registered)
        return text;

    LogHelpText(isMaster ? "[ " : "local [ ", id, " ] = ", text);
    return id;
}

String DefaultHelpTexts::IdToText(const String& id)
{
    const auto tables = TheHelpTables().Lock();
    for (const OptionMap* table : {&tables->master, &tables->local}) {
        if (const auto found = table->find(id); found != table->end())
            return found->second;
    }
    return id;
}

void DefaultHelpTexts::SetAll(const vector<String>& texts)
{
    LogDebug("[[ HELP ]] Resetting Master help strings");
    OptionMap master;
    for (const String& text : texts) {
        const String id = DeriveHelpID(text);
        master.emplace(id, text);
        LogHelpText("[ ", id, " [ = ", text);
    }

    const auto tables = TheHelpTables().Lock();
    tables->master.swap(master);
    tables->masterChanged = true;
}

vector<String> SGetAllHelp()
{
    const auto tables = TheHelpTables().Lock();
    tables->masterChanged = false;
    vector<String> texts;
    for (const auto& [id, text] : tables->master)
        texts.push_back(text);
    return texts;
}

bool SHasHelpTableChanged()
{
    return TheHelpTables().Lock()->masterChanged;
}

}
