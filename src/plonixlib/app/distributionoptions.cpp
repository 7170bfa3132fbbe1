#include <plonix/distributionoptions.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <variant>

#include <plonix/plonixapp.h>
#include <zelk/format.h>

namespace plonix {
namespace {

template <class T>
using OptionMember = T DistributionOptions::*;

struct DistributionKey {
    const char* name;
    std::variant<OptionMember<bool>, OptionMember<int>, OptionMember<unsigned int>,
                 OptionMember<float>, OptionMember<String>>
        member;
    bool sentToClients = true;
};

constexpr DistributionKey k_DistributionKeys[] = {
    {"AllowDynamicPackSize", &DistributionOptions::allowDynamicPackSize},
    {"AllowFewerCPUs", &DistributionOptions::allowFewerCPUs},
    {"AllowJobFailureDeleteReset", &DistributionOptions::allowJobFailureDeleteReset},
    {"AllowMirrors", &DistributionOptions::allowMirrors},
    {"ArchiveFolder", &DistributionOptions::archiveFolder},
    {"ArchiveOnDelete", &DistributionOptions::archiveOnDelete},
    {"AutoDelete", &DistributionOptions::autoDelete},
    {"CreatorMode", &DistributionOptions::creatorMode},
    {"DeleteAfter", &DistributionOptions::deleteAfter},
    {"DistributeFrequency", &DistributionOptions::distributeFrequency},
    {"FIFO", &DistributionOptions::fifo},
    {"GlobalStaggerCount", &DistributionOptions::globalStaggerCount},
    {"GlobalStaggerDelay", &DistributionOptions::globalStaggerDelay},
    {"IgnorePoolPriority", &DistributionOptions::ignorePoolPriority},
    {"LogDispatch", &DistributionOptions::logDispatch},
    {"LostWorkTimeout", &DistributionOptions::lostWorkTimeout},
    {"MaxJobFailures", &DistributionOptions::maxJobFailures},
    {"MaxTotalJobFailures", &DistributionOptions::maxTotalJobFailures},
    {"MaxTypeFailures", &DistributionOptions::maxTypeFailures},
    {"MinOnlineEngines", &DistributionOptions::minOnlineEngines},
    {"OutputFileCleanup", &DistributionOptions::outputFileCleanup},
    {"OverloadEngine", &DistributionOptions::overloadEngine},
    {"PackEngine", &DistributionOptions::packEngine},
    {"PriorityZeroIsPaused", &DistributionOptions::priorityZeroIsPaused},
    {"ResetCreationTime", &DistributionOptions::resetCreationTime},
    {"StartWorkTimeout", &DistributionOptions::startWorkTimeout},
    {o_UserLimits, &DistributionOptions::userLimits},
    {"UseWholeSystem", &DistributionOptions::useWholeSystem},
    {"WOLStaggerCount", &DistributionOptions::wolStaggerCount},
    {"WOLStaggerDelay", &DistributionOptions::wolStaggerDelay},
    {"ExceptMirrors", &DistributionOptions::exceptMirrors},
    {"GlobalPriorityBoost", &DistributionOptions::globalPriorityBoost},
    {"DelayDistribution", &DistributionOptions::delayDistribution, /*sentToClients=*/false},
    {"LogDispatchTime", &DistributionOptions::logDispatchTime, /*sentToClients=*/false},
    {"MaxEngineHistoryItems", &DistributionOptions::maxEngineHistoryItems, /*sentToClients=*/false},
};

template <class T>
String FormatOption(const T& value)
{
    if constexpr (std::same_as<T, String>)
        return value;
    else if constexpr (std::same_as<T, float>)
        return SFormat("%g", value);
    else
        return String().AppendSigned(value);
}

template <class T>
bool IsNumber(const String& text)
{
    T number;
    const char* const end = text.c_str() + text.Length();
    const auto [parsed, error] = std::from_chars(text.c_str(), end, number);
    return error == std::errc() && parsed == end && std::isfinite(static_cast<double>(number));
}

template <class T>
bool FitsOption(const String& value, OptionMember<T>)
{
    if constexpr (std::same_as<T, String>) {
        return true;
    } else if constexpr (std::same_as<T, bool>) {
        constexpr const char* k_Words[] = {"yes", "no", "on", "off", "true", "false", "1", "0"};
        return std::ranges::any_of(k_Words, [&](const char* word) { return value %= word; });
    } else {
        return IsNumber<T>(value);
    }
}

}

DistributionOptions DistributionOptions::Read(const IniFile& options)
{
    // A copy, so that all values are from one moment and the caller's current section stays.
    IniFile copy;
    copy.CopySection(options, o_Distribution);
    copy.SetSection(o_Distribution);

    DistributionOptions result;
    for (const DistributionKey& key : k_DistributionKeys) {
        // An empty value stands for the default. A limit of 0 would stop the farm.
        if (String text; copy.GetValue(key.name, text) && !text.Empty())
            std::visit([&](auto member) { copy.GetValue(key.name, result.*member); }, key.member);
    }
    return result;
}

OptionMap DistributionOptions::ForClients() const
{
    const auto format = [this](auto member) { return FormatOption(this->*member); };

    OptionMap values;
    for (const DistributionKey& key : k_DistributionKeys) {
        if (key.sentToClients)
            values[key.name] = std::visit(format, key.member);
    }
    return values;
}

bool DistributionOptions::AllowsMirror(const String& machineName) const
{
    const String machine = machineName.to_lower();
    return allowMirrors
        || std::ranges::any_of(
               SplitAndTrim(exceptMirrors.to_lower(), ","),
               [&](const String& prefix) { return !prefix.Empty() && machine.StartsWith(prefix); });
}

std::shared_ptr<const DistributionOptions> Distribution()
{
    // One cache for each thread, so that readers share neither a lock nor a reference count.
    thread_local std::shared_ptr<const DistributionOptions> t_Cached;
    thread_local uint64 t_ChangeCount = 0;

    const OptionsFile& options = PlonixApp::GetOptions();
    const uint64 changeCount = options.ChangeCount();
    if (!t_Cached || changeCount != t_ChangeCount) {
        t_Cached = std::make_shared<DistributionOptions>(DistributionOptions::Read(options));
        t_ChangeCount = changeCount;
    }
    return t_Cached;
}

String WhyOptionIsRefused(const String& name, const String& value)
{
    const auto key = std::ranges::find_if(
        k_DistributionKeys, [&](const DistributionKey& known) { return name %= known.name; });
    if (key == std::end(k_DistributionKeys))
        return "The Master has no option '" + name + "'";

    const bool fits =
        std::visit([&](auto member) { return FitsOption(value, member); }, key->member);
    return fits || value.Empty() ? "" : "The option '" + name + "' cannot be '" + value + "'";
}

void SaveUnwrittenOptions()
{
    // The end of a pause writes the file if it is out of date.
    const OptionsFile::PauseAutoWrite pause(PlonixApp::GetOptions());
}

}
