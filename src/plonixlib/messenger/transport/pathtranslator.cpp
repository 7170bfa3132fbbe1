#include "messenger/transport/pathtranslator.h"

#include <plonix/groupvalues.h>
#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/product.h>
#include <plonix/rendernames.h>
#include <plonix/secrets.h>
#include <zelk/log.h>

namespace plonix {
namespace {

String TranslateValue(const Parameter& parameter, const String& value);

/// Replaces each '\' in a relative path and behind a reference. An absolute Linux path can contain
/// it in a name, and a reference in an argument.
Path MakeSeparatorsLocal(Path path)
{
    const Path::RootType root = path.IsAbsolute();
    if (root == Path::DriveRoot || root == Path::UNCRoot)
        return path; // only Windows machines can use it

    bool inName = root == Path::UnixRoot;
    int depth = 0; // of a reference's parentheses
    char previous = 0;
    for (char& c : path) {
        if (c == '(' && (depth > 0 || previous == '$')) {
            ++depth;
        } else if (c == ')' && depth > 0) {
            --depth;
            inName = false;
        } else if (c == '\\' && depth == 0 && !inName) {
            c = '/';
        }
        previous = c;
    }
    return path;
}

/// Returns true for "RenderCommands" and "CompositeCommand", where a '\' can escape a quote.
bool CanHoldCommands(const Parameter& parameter)
{
    return parameter.GetName().Contains("Command");
}

// Values in which no path changes are returned as they are, since packing would normalise them.

String TranslateList(const Parameter& parameter, const String& value)
{
    const vector<String> original = parameter.List_Unpack(value);
    vector<String> items = original;
    for (String& item : items) {
        // The quotes can protect a separator.
        const Path path = item;
        const Path local = MakeSeparatorsLocal(path.Dequote().TranslateToLocal());
        item = path.IsQuoted() ? Path('"' + local + '"') : local;
    }
    return items == original ? value : parameter.List_Pack(items);
}

String TranslateSubParameters(const Parameter& group, const String& value)
{
    return EditGroupValue(group, value,
                          [](const Parameter& option, const String&, const String& old) {
                              return TranslateValue(option, old);
                          });
}

String TranslateValue(const Parameter& parameter, const String& value)
{
    switch (parameter.GetType()) {
    case Parameter::File:
    case Parameter::Dir: {
        const Path local = Path(value).TranslateToLocal();
        return CanHoldCommands(parameter) ? local : MakeSeparatorsLocal(local);
    }
    case Parameter::FileList:
    case Parameter::DirList: return TranslateList(parameter, value);
    case Parameter::Parameters: return TranslateSubParameters(parameter, value);
    default: return value;
    }
}

void LogOriginalValue(const Parameter& parameter, const String& value)
{
    const Parameter::TYPE type = parameter.GetType();
    const bool single = type == Parameter::File || type == Parameter::Dir;
    const bool group = type == Parameter::Parameters;
    const char* kind = single ? "single " : group ? "params " : " list  ";
    const String shown = IsSecret(parameter) ? k_SecretMask : value;
    LogDebug(String("    PT : ") + kind + parameter.GetName() + "    original = " + shown);
}

}

void TranslateJobPaths(Job& job)
{
    const Job::RawValuesScope rawValues;
    const bool debug = WouldLog(LogLevel::Debug);
    if (debug)
        LogDebug("IN  PT : Translating sub-parameter paths for received job: " + job.Name());

    const std::shared_ptr<const Product> product = JobFactory::GetProduct(job.Type());
    if (!product)
        return;

    for (const auto& parameter : product->PathParameters()) {
        const String value = job.GetParameterString(parameter->GetName());
        if (debug)
            LogOriginalValue(*parameter, value);
        if (const String local = TranslateValue(*parameter, value); local != value)
            job.SetParameter(parameter->GetName(), local);
    }

    // These repeat the formats in "ImageFormat" that nobody has typed, and are compared with them.
    const Parameter* const formats = product->FindParam(p_ImageFormat);
    for (const char* name : {p_DetectedFormats, p_SceneFormats}) {
        if (formats && job.Has(name))
            job.Set(name, TranslateValue(*formats, job.Get(name)));
    }
}

}
