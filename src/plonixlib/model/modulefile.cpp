#include <plonix/modulefile.h>

#include <algorithm>

#include <plonix/product.h>
#include <plonix/productjson.h>
#include <zelk/calltrace.h>
#include <zelk/inifile.h>
#include <zelk/log.h>
#include <zelk/tokenizer.h>

namespace plonix {

namespace {

using Kinds = std::initializer_list<Parameter::TYPE>;

// A section can be listed several times at every level, so a short file could define billions.
constexpr int k_MaxModuleParameters = 10'000;

constexpr Kinds k_NumberKinds = {Parameter::Int, Parameter::Uint, Parameter::Float,
                                 Parameter::Time};
constexpr Kinds k_PresetKinds = {Parameter::File, Parameter::Dir, Parameter::ID, Parameter::Text};

/// A key that is copied to a setting, and the kinds of parameter that have it.
struct ModuleKey {
    const char* key;
    const char* setting;
    Kinds kinds;
};

constexpr ModuleKey k_ModuleKeys[] = {
    {"Filter", Setting::Filter, {Parameter::File}},
    {"Prompt", Setting::Prompt, {Parameter::File, Parameter::Dir}},
    {"Separator", Setting::Separator, {Parameter::Multi, Parameter::Parameters}},
    {"InternalSeparator", Setting::InternalSeparator, {Parameter::Parameters}},
    {"True", Setting::True, {Parameter::Bool, Parameter::BoolOverride}},
    {"False", Setting::False, {Parameter::Bool, Parameter::BoolOverride}},
    {"OverrideText", Setting::OverrideText, {Parameter::BoolOverride}},
    {"Range", Setting::Range, k_NumberKinds},
    {"Custom", Setting::Custom, k_NumberKinds},
    {"CustomDefault", Setting::CustomDefault, k_NumberKinds},
    {"Negative", Setting::NegativeCustom, k_NumberKinds},
    {"NegativeDefault", Setting::NegativeCustomDefault, k_NumberKinds},
    {"Alternate", Setting::Alternate, {Parameter::Alternate}},
};

bool IsOneOf(Parameter::TYPE kind, Kinds kinds)
{
    return std::ranges::find(kinds, kind) != kinds.end();
}

/// Module files have no list kinds; those and unknown names mean Text.
Parameter::TYPE ModuleKind(const String& name)
{
    for (int number = Parameter::None; number < Parameter::LastError; ++number) {
        const auto kind = static_cast<Parameter::TYPE>(number);
        if ((name %= k_ParameterTypeNames[kind])
            && !IsOneOf(kind, {Parameter::TextList, Parameter::DirList, Parameter::FileList}))
            return kind;
    }
    return Parameter::Text;
}

void ReadCommonKeys(const IniFile& file, const String& section, MutableParameterInfo parameter)
{
    const String name = file["RealName"];
    parameter.SetName(name.Empty() ? section : name, file["NiceName"]);
    // The second replacement restores a "\n" whose backslash was escaped.
    parameter.SetHelp(file["Help"].Replace("\\n", "\n").Replace("\\\n", "\\n"));
    parameter.SetDefault(file["Default"]);
    parameter.SetFlags(TranslateParameterFlags(file["Flags"]));
}

void ReadKeysOfKind(const IniFile& file, MutableParameterInfo parameter)
{
    const Parameter::TYPE kind = parameter->GetType();
    for (const auto& [key, setting, kinds] : k_ModuleKeys) {
        if (IsOneOf(kind, kinds) && file.HasKey(key))
            parameter.SetSetting(setting, file[key]);
    }

    if (IsOneOf(kind, k_PresetKinds)) {
        for (const String& preset : SplitAndTrim(file["Choices"], ","))
            parameter.AddChoice(preset);
    } else if (kind == Parameter::Choice) {
        for (const String& choice : SplitAndTrim(file["Choices"], ","))
            parameter.AddChoice(choice.RightFirst(":").Trim(), choice.LeftFirst(":").Trim());
    } else if (IsOneOf(kind, k_NumberKinds)) {
        for (const String& special : StringTokenizer(file["Special"], ';').GetAll())
            parameter.AddChoice(special.LeftFirst("="), special.RightFirst("="));
    } else if (kind == Parameter::Multi) {
        for (const String& field : SplitAndTrim(file["Fields"], ","))
            parameter.Multi_AddField(field);
    }
}

/// Reads one parameter section together with the sections of its sub-parameters.
class ParameterSectionReader {
public:
    ParameterSectionReader(IniFile& file, int maxDepth) : m_File(file), m_MaxDepth(maxDepth) {}

    /// Returns null if the section defines no parameter.
    std::shared_ptr<Parameter> Read(const String& section)
    {
        if (!m_File.SetSection(section) || !m_File.HasKey("Type")) {
            LogWarning("No parameter is defined by section '" + section
                       + "' of module file: " + m_File.Filename());
            return nullptr;
        }
        if (m_Enclosing.contains(section)) {
            LogWarning("Skipping module section that includes itself: " + section);
            return nullptr;
        }
        if (std::ssize(m_Enclosing) >= m_MaxDepth || ++m_Count > k_MaxModuleParameters)
            Exception::Throw("Product", "SLoadParameter", Err::TooLarge,
                             "Sub-parameters are too many or nested too deeply at section: "
                                 + section);

        auto parameter = std::make_shared<Parameter>(ModuleKind(m_File["Type"]));
        MutableParameterInfo editor(*parameter);
        ReadCommonKeys(m_File, section, editor);
        ReadKeysOfKind(m_File, editor);
        if (parameter->GetType() == Parameter::Parameters)
            ReadSubParameters(section, editor.GetSubParameters());
        return parameter;
    }

private:
    void ReadSubParameters(const String& section, ParameterList& list)
    {
        m_Enclosing.insert(section);
        for (const String& name : SplitAndTrim(m_File["Parameters"], ",")) {
            if (auto parameter = Read(name))
                list.push_back(std::move(parameter));
        }
        m_Enclosing.erase(section);
    }

    IniFile& m_File;
    int m_MaxDepth;
    set<String, String::ciless> m_Enclosing;
    int m_Count = 0;
};

template <class Owner>
void AppendSection(const String& section, IniFile& file, Owner& owner, int maxDepth)
{
    _CallEntry here;

    if (const auto parameter = ParameterSectionReader(file, maxDepth).Read(section))
        owner.NewParam(parameter->GetType()).Clone(MutableParameterInfo(*parameter));
}

}

void SLoadParameter(const String& section, IniFile& file, Product& product)
{
    AppendSection(section, file, product, k_MaxParameterDepth);
}

void SLoadParameter(const String& section, IniFile& file, MutableParameterInfo parent)
{
    if (parent)
        AppendSection(section, file, parent, k_MaxParameterDepth - 1);
}

std::shared_ptr<Command> SLoadCommand(const String& section, IniFile& file, Product& product)
{
    if (!file.SetSection(section) || !file.HasKey("Name"))
        return nullptr;

    int flags = 0;
    for (const String& name : StringTokenizer(file["Flags"], ',').GetAll())
        flags |= STranslateCommandFlag(name);

    auto command = product.AddCommand(flags);
    command->SetName(file["Name"]);
    command->SetHelp(file["Help"]);
    return command;
}

}
