#include "jobs/detection.h"

#include <algorithm>

#include <plonix/jobfactory.h>
#include <plonix/product.h>
#include <plonix/rendernames.h>
#include <zelk/exception.h>
#include <zelk/log.h>

namespace plonix {
namespace {

String ValueOf(const OptionMap& values, const String& name)
{
    const auto found = values.find(name);
    return found == values.end() ? String() : found->second;
}

/// Returns the rule of the product that names the images. The farm then waits for them, as for typed
/// ones. Returns an empty string if there is none.
String GetImageRule(const UID& type, const String& source)
{
    const auto product = JobFactory::GetProduct(type);
    if (!product)
        return {};
    const auto rules = product->GetAutoDetectStrings().find(source);
    return rules == product->GetAutoDetectStrings().end() ? String()
                                                          : ValueOf(rules->second, p_ImageFormat);
}

/// Returns `before` with the values that follow from one of them.
OptionMap DetectFrom(const UID& type, const String& source, const OptionMap& before)
{
    OptionMap values = before;
    try {
        if (!JobFactory::AutoDetect(type, source, values))
            return before;
    } catch (const Exception& e) {
        LogWarning("The values that follow from '" + source
                   + "' could not be detected: " + e.Message());
        return before;
    }
    if (const String rule = GetImageRule(type, source); !rule.Empty()) {
        values[p_SceneFormats].Clear();
        if (values[source].Empty() && rule.StartsWith("$(" + source)) // the rest names no image
            values[p_ImageFormat].Clear();
    } else if (values[p_ImageFormat] != ValueOf(before, p_ImageFormat)) {
        values[p_SceneFormats] = values[p_ImageFormat];
    }
    return values;
}

}

DetectedValues Detect(const Detection& detection)
{
    DetectedValues detected;
    OptionMap values = detection.values;
    // The master also accepts the path that the scene has on another platform.
    values[p_Scene] = Path(values[p_Scene]).TranslateToLocal();
    vector<String> sources = {detection.source};
    for (size_t i = 0; i < sources.size(); i++) {
        const String source = sources[i];
        const OptionMap before = std::exchange(values, DetectFrom(detection.type, source, values));
        for (const String& name : detection.kept)
            values[name] = ValueOf(before, name);
        for (const auto& [name, value] : values) {
            if (value == ValueOf(before, name))
                continue;
            detected[name] = {value, source};
            if (std::ranges::none_of(sources, [&](const String& other) { return name %= other; }))
                sources.push_back(name);
        }
    }
    return detected;
}

}
