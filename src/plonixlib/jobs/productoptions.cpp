#include <optional>

#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/plonixapp.h>
#include <plonix/product.h>

namespace plonix {

namespace {

std::optional<String> FindInOptionsFile(const UID& type, const String& name)
{
    OptionsFile& options = PlonixApp::GetOptions();
    const IniFile::ReadLock lock(options);
    String value;
    if (options.SetSection(type.ToString()) && options.GetValue(name, value))
        return value;
    return std::nullopt;
}

std::optional<String> FindProductOption(const UID& type, const String& name)
{
    if (std::optional<String> value = FindInOptionsFile(type, name))
        return value;
    if (const auto parameter = JobFactory::GetTypeParameterInfo(type, name))
        return parameter->GetDefault();
    return std::nullopt;
}

}

String Job::_DoGetOption(const String& name, bool& found) const
{
    const UID type = Type();
    if (!JobFactory::GetProduct(type))
        return {};

    std::optional<String> value = FindProductOption(type, name);
    found |= value.has_value();
    return std::move(value).value_or(String::Null);
}

String SGetProductOption(const UID& type, const String& name, const String& fallback)
{
    return FindProductOption(type, name).value_or(fallback);
}

}
