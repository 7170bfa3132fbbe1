// Turns each ".ppx" file in "Modules" into a product. docs/jobs.md describes the format.

#include <algorithm>

#include <plonix/errors.h>
#include <plonix/jobfactory.h>
#include <plonix/modulefile.h>
#include <zelk/log.h>

#include "model/moduledirectory.h"
#include "modules/moduleloader.h"
#include "modules/processsequencejob.h"
#include "modules/scenefiles.h"

namespace plonix {
namespace {

constexpr const char* k_VirtualModuleClass = "Virtual Module";
constexpr const char* k_ModuleSection = "Module";

constexpr int k_Overridable = Parameter::Option | Parameter::JobParameter
    | Parameter::NoParamDefault | Parameter::Engine | Parameter::Advanced;

constexpr ParameterRow k_VirtualModuleRows[] = {
    {.name = "Executable overrides",
     .type = Parameter::Separator,
     .flags = k_Overridable,
     .help = "Settings that allow you to configure how the executable is invoked to start the "
             "render process"},
    {.name = p_CommandString,
     .niceName = "Command Formatting String",
     .flags = k_Overridable | Parameter::NoParentUpdate,
     .help = "Builds the rest of the command, after the executable. These references are "
             "replaced:\n"
             "$(Scene): the scene file\n"
             "$(ActualScene): the scene file, or several for products with one file per frame\n"
             "$(SubRange): the frames of the work, as \"x-y\"\n"
             "$(SubRange.Start), $(SubRange.End): the first and the last of those frames\n"
             "$(CPUs): the number of cores to use\n"
             "$(<name>): any other parameter\n"
             "The sub-range may be empty if the job has no range. A job's value overrides the "
             "Engine's type option, which overrides the default in the module file."},
    {.name = p_SuccessTexts,
     .niceName = "Success Strings",
     .type = Parameter::TextList,
     .flags = k_Overridable,
     .help = "Strings at the beginning of an output line that signify success, separated by "
             "semicolons. Case is ignored. Without any, the normal tests for success apply. "
             "Otherwise the work is unsuccessful unless a line starts with one of them."},
    {.name = "Mulitple Scene File Options",
     .type = Parameter::Separator,
     .flags = Parameter::Option | Parameter::JobParameter | Parameter::Shell | Parameter::Engine
         | Parameter::Advanced,
     .help = "Settings that manage how Plonix handles the detection and rendering of products that "
             "generate a sequence of input scene files."},
    {.name = p_CheckForMultipleFiles,
     .niceName = "Check For Multiple Files",
     .type = Parameter::Bool,
     .flags = Parameter::Option | Parameter::Shell,
     .help = "Allow Plonix to try to detect if the scene file selected is part of a sequence of "
             "source scene files."},
    {.name = p_SceneNumberLength,
     .niceName = "Minimum Number Padding",
     .type = Parameter::Int,
     .flags = Parameter::Option | Parameter::Shell,
     .help = "When searching for a scene file sequence, any numbers found must meet or exceed this "
             "many digits to be considered part of a sequence identifier."},
    {.name = p_SceneNameFormat,
     .niceName = "Scene Name Format",
     .type = Parameter::File,
     .flags = Parameter::NoParentUpdate | Parameter::JobParameter | Parameter::Advanced,
     .help = "For a sequence of scene files, the formatting string that gives each frame's file "
             "name. It is normally calculated automatically, and is ignored if the whole scene is "
             "one file."},
    {.name = p_EnquoteActual,
     .niceName = "Enquote $(ActualScene)",
     .type = Parameter::BoolOverride,
     .flags = k_Overridable | Parameter::NoParentUpdate,
     .defaultValue = "Yes",
     .help = "$(ActualScene) quotes each scene file itself, because it can list several files, for "
             "which the \".Enquote\" command would produce a syntax error. Use this option to turn "
             "that off."},
    {.name = p_HideSubrange,
     .niceName = "Hide Subrange for Scene Sequences",
     .type = Parameter::BoolOverride,
     .flags = k_Overridable | Parameter::NoInputDisplay,
     .defaultValue = "No",
     .help = "DEPRICATED: use $(ActualSubRange) instead. If set, the sub-range is empty when the "
             "scene is part of a sequence of scene files."},
    {.name = "Image Filename Detection",
     .type = Parameter::Separator,
     .flags = k_Overridable,
     .help = "Settings that manage how Plonix detects images generated from a renderer by parsing "
             "its output."},
    {.name = p_ImageStartText,
     .niceName = "Image Start String",
     .flags = k_Overridable,
     .help = "Lines with this string name a rendered image. The name starts at the first character "
             "after it that is not whitespace. Leave empty to turn detection off."},
    {.name = p_ImageEndText,
     .niceName = "Image End String",
     .flags = k_Overridable,
     .help = "The string that follows the file name on such a line, and is cut off. Whitespace is "
             "always trimmed."},
    {.name = p_ImageNotEndText,
     .niceName = "Image Not End String",
     .flags = k_Overridable,
     .help = "A line that has the start string but ends with this one names no image. This is "
             "tested before the end string."},
};

/// A key or a section of the module file, and the parameter whose default it sets.
struct DefaultSource {
    const char* name;
    const char* parameter;
    const char* fallback = k_Empty;
};

constexpr DefaultSource k_ModuleKeys[] = {
    {"Command", p_CommandString},           {p_SceneNumberLength, p_SceneNumberLength, "3"},
    {p_ImageStartText, p_ImageStartText},   {p_ImageEndText, p_ImageEndText},
    {p_ImageNotEndText, p_ImageNotEndText},
};

constexpr DefaultSource k_ListSections[] = {
    {"SuccessText", p_SuccessTexts},
    {"ErrorText", p_ErrorStarts},
    {"ErrorIgnore", p_ErrorIgnores},
};

constexpr DefaultSource k_ExecutableSearchKeys[] = {
    {"WindowsRoots", p_FindExecutableWindowsRoots}, {"WindowsBases", p_FindExecutableWindowsBases},
    {"WindowsExe", p_FindExecutableWindowsBinary},  {"LinuxRoots", p_FindExecutableLinuxRoots},
    {"LinuxBases", p_FindExecutableLinuxBases},     {"LinuxExe", p_FindExecutableLinuxBinary},
    {"MacRoots", p_FindExecutableMacRoots},         {"MacBases", p_FindExecutableMacBases},
    {"MacExe", p_FindExecutableMacBinary},
};

void AddListedParameters(Product& product, IniFile& file, const char* section)
{
    set<String> loaded;
    for (const auto& [key, definition] : file.GetSection(section)) {
        if (loaded.insert(definition.to_lower()).second)
            SLoadParameter(definition, file, product);
    }
}

/// A quote without a second one could enclose what follows in a list.
String EscapeOpenQuote(String text)
{
    const bool isOpen = std::ranges::count(std::string_view(text), '"') % 2 != 0;
    return isOpen && !text.Contains("\\\"") ? text.Replace("\"", "\\\"") : text;
}

void ReadModuleDefaults(Product& product, const ProductSection& module)
{
    for (const DefaultSource& key : k_ModuleKeys)
        product.GetMutableParam(key.parameter).SetDefault(module.Get(key.name, key.fallback));
    product.GetMutableParam(p_CheckForMultipleFiles)
        .SetDefault(module.GetBool(p_CheckForMultipleFiles, false) ? "yes" : "no");
    product.GetMutableParam(p_ErrorDetectPosition)
        .SetDefault(module.GetBool(p_ErrorDetectPosition, false) ? "1" : "0");

    for (const DefaultSource& section : k_ListSections) {
        MutableParameterInfo parameter = product.GetMutableParam(section.parameter);
        const String separator = parameter->List_GetSeparator();
        const IniFile::Keys texts = module.file.GetSection(section.name);
        String items;
        for (const auto& [key, item] : texts) {
            // Nothing follows the last text, and older workers would take a backslash for a part of it.
            const bool isLast = key == texts.rbegin()->first && !item.Contains(separator);
            AppendSeparated(items, separator, isLast ? item : EscapeOpenQuote(item));
        }
        parameter.SetDefault(items);
    }
}

void ReadOverrides(Product& product, const IniFile& file)
{
    for (const auto& [name, filter] : file.GetSection("OverrideFilters"))
        product.GetMutableParam(name).SetFilter(filter);
    for (const auto& [name, flags] : file.GetSection("OverrideFlags"))
        product.GetMutableParam(name).SetFlags(TranslateParameterFlags(flags));
    for (const auto& [name, value] : file.GetSection("OverrideDefaults"))
        product.GetMutableParam(name).SetDefault(value);

    const IniFile::Keys search = file.GetSection("FindLatestExecutable");
    for (const DefaultSource& key : k_ExecutableSearchKeys) {
        if (const auto found = search.find(key.name); found != search.end())
            product.GetMutableParam(key.parameter).SetDefault(found->second);
    }
}

Product::AutoDetectStrings ReadAutoDetectRules(const IniFile& file)
{
    Product::AutoDetectStrings rules;
    for (const auto& [trigger, assignments] : file.GetSection("AutoDetect")) {
        OptionMap& templates = rules[trigger];
        for (const String& assignment : SplitAndTrim(assignments, ",")) {
            if (const int equals = assignment.Find('='); equals >= 0)
                templates[assignment.Left(equals).Trim()] = assignment.Mid(equals + 1).Trim();
        }
    }
    return rules;
}

std::shared_ptr<Product> CreateVirtualProduct(const ProductSection& section)
{
    const ProductSection module{section.file, k_ModuleSection, section.type};
    const auto product = std::make_shared<Product>(k_VirtualModuleClass, module.type);
    product->SetName(module.Get("Name", module.type.ToString()));
    product->SetHelp(module.Get("Help"), module.Get("Details"));
    for (const String& alias : SplitAndTrim(module.Get("Shortcut"), ","))
        product->AddAlias(alias);
    product->SetDefaultEnabled(module.GetBool("DefaultEnabled", true));

    AddListedParameters(*product, module.file, "PrimaryParameters");
    RenderJob::FillProduct(*product, RenderJob::SequenceRows::Include);
    AddRows(*product, k_VirtualModuleRows);
    AddListedParameters(*product, module.file, "SecondaryParameters");

    ReadModuleDefaults(*product, module);
    product->GetMutableParam(p_SubRange).GetHandler(ProcessSequenceJob::k_SubRangeHandler);
    ReadOverrides(*product, module.file);
    product->SetAutoDetectStrings(ReadAutoDetectRules(module.file));
    return product;
}

/// Jobs that name their type by it would all go to one of the two products.
void WarnIfNameIsTaken(const String& name, const Path& path)
{
    for (const UID& type : JobFactory::ListProducts()) {
        if (const auto product = JobFactory::GetProduct(type); product && product->IsName(name))
            LogWarning("Name '" + name + "' already used by Product '" + product->Name()
                       + "' Specified in module: " + path);
    }
}

void InstallVirtualModule(const Path& path)
{
    IniFile file(path);
    const UID type = file.GetValue(k_ModuleSection, "ID", UID::Null);
    if (!type)
        return LogWarning("No ID found in configuration file for Module " + path);
    // A product that is about to be removed does not count, because this one replaces it.
    if (JobFactory::IsOffered(type)) {
        return LogWarning("ID {" + type.ToString() + "} already used by Product '"
                          + JobFactory::GetProduct(type)->Name()
                          + "' Specified in module: " + path);
    }

    const auto product = CreateVirtualProduct({file, k_ModuleSection, type});
    WarnIfNameIsTaken(product->Name(), path);
    for (const String& alias : product->GetAliases())
        WarnIfNameIsTaken(alias, path);
    JobFactory::InstallProduct(product);
}

void LoadVirtualModules()
{
    for (const Path& path : ListModuleFiles(".ppx")) {
        try {
            InstallVirtualModule(path);
        } catch (const Exception&) {
            LogWarning("Failed to load virtual module file: " + path);
        }
    }
}

/// The job factory applies the rules of the module's "AutoDetect" section afterwards.
void DetectSceneSequence(const UID& type, const String& changed, OptionMap& values)
{
    if (!JobFactory::GetProduct(type)) {
        Exception::Throw("ProcessSequence", "CreateJob", FarmErr::UnknownProduct,
                         "ProcessSequence cannot create jobs for types it does not know about");
    }
    if (!(changed %= p_Scene))
        return;

    values[p_SceneNameFormat] = k_Empty;
    if (!SGetProductOption(type, p_CheckForMultipleFiles).Bool())
        return;
    const int digits = SGetProductOption(type, p_SceneNumberLength).Int();
    if (const auto sequence = SceneSequence::Find(values[p_Scene], {.minimumDigits = digits})) {
        sequence->Describe(values);
        values[p_SceneNameFormat] = sequence->pattern.Text();
    }
}

}

constexpr ModuleLoader PpxLoader = {
    .classes = {{k_VirtualModuleClass, CreateJobOf<ProcessSequenceJob>, DetectSceneSequence}},
    .createProduct = CreateVirtualProduct,
    .customLoad = LoadVirtualModules,
};

}
