#pragma once

#include <memory>
#include <ranges>

#include <plonix/stringhelpers.h>
#include <zelk/instancecount.h>

namespace plonix {

class Parameter;
class PlonixObject;

using ParameterList = vector<std::shared_ptr<Parameter>>;

/// Readers reject parameters that are nested deeper than this.
inline constexpr int k_MaxParameterDepth = 64;

/// The value of a parameter of the kind `BoolOverride`.
enum class BoolOverride : signed char { UseOverride = -1, False = 0, True = 1 };

/// The names of the settings that the library reads. A parameter can hold any others too.
namespace Setting {
inline constexpr const char* Name = "Name";
inline constexpr const char* NiceName = "NiceName";
inline constexpr const char* Default = "Default";
inline constexpr const char* Help = "Help";
inline constexpr const char* Alternate = "Alternate";
inline constexpr const char* Restriction = "Restriction";
inline constexpr const char* Prompt = "Prompt";
inline constexpr const char* Filter = "Filter";
inline constexpr const char* Format = "Format";
inline constexpr const char* Range = "Range"; // "lowest|highest"
inline constexpr const char* Custom = "Custom";
inline constexpr const char* CustomDefault = "CustomDefault";
inline constexpr const char* NegativeCustom = "NegativeCustom";
inline constexpr const char* NegativeCustomDefault = "NegativeCustomDefault";
inline constexpr const char* True = "True";
inline constexpr const char* False = "False";
inline constexpr const char* OverrideText = "OverrideText";
inline constexpr const char* Separator = "Separator";
inline constexpr const char* InternalSeparator = "InternalSeparator";
inline constexpr const char* AllowEmpty = "AllowEmpty";
inline constexpr const char* Names = "Names";
inline constexpr const char* GetHandler = "GetHandler";
inline constexpr const char* SetHandler = "SetHandler";
}

/// Describes one parameter of a product. Its value is kept in a job or an engine, under its name.
///
/// Edited through `MutableParameterInfo`; any number of threads can read a parameter that is not
/// being edited. A copy shares the sub-parameters of its source.
class Parameter : public InstanceCount<Parameter> {
public:
    /// The kinds. Their numbers are stored in files and messages.
    enum TYPE : int {
        Invalid = -1,
        None = 0, // a switch without a value
        Text,
        Int,
        Uint,
        Float,
        Time,
        ID,
        Password,
        Multi, // several named fields in one value
        Bool,
        BoolOverride,
        Choice,
        File,
        Dir,
        Parameters, // a group of sub-parameters in one value
        Separator, // a heading
        TextList,
        DirList,
        FileList,
        Info,
        Alternate, // a switch with a second spelling
        LastError
    };

    enum Flag : int {
        Required = 0x1, // the job window asks before it submits a job without a value
        Advanced = 0x2, // only in the advanced parts of windows
        // Where the option can be set: for the whole farm, for one engine, or in the client.
        Master = 0x4,
        Engine = 0x8,
        Shell = 0x10,
        NoParamDefault = 0x200, // an empty value is not replaced with the default
        JobParameter = 0x400, // each job can have a value
        Option = 0x800, // the product can have a value, for all of its jobs
        NoInputDisplay = 0x1000, // hidden where values are edited
        NoOutputDisplay = 0x2000, // hidden where values are only shown
        Enquote = 0x4000, // a sub-parameter whose value is quoted when its group is packed
        AlwaysDefault = 0x8000, // changing it does not mark its page of the job window
        NoParentUpdate = 0x10000, // a change of the job's value does not reach its units
        Command = 0x20000 // a command that an event of the job starts
    };

    /// Pairs of a value and its display string.
    using Choices = vector<std::pair<String, String>>;

    explicit Parameter(TYPE type) : m_Type(type) {}
    /// Stores its arguments as they are, for readers.
    Parameter(TYPE type, int flags, OptionMap settings, Choices choices, ParameterList subParams);

    /// Returns a copy that shares nothing with this parameter.
    std::shared_ptr<Parameter> DeepCopy() const;

    // Kind and flags

    TYPE GetType() const { return m_Type; }
    const char* GetTypeString() const;
    int GetFlags() const { return m_Flags; }
    bool IsRequired() const { return m_Flags & Required; }
    bool IsAdvanced() const { return m_Flags & Advanced; }
    bool IsForMaster() const { return m_Flags & Master; }
    bool IsForEngine() const { return m_Flags & Engine; }
    bool IsForShell() const { return m_Flags & Shell; }
    bool HasNoParamDefault() const { return m_Flags & NoParamDefault; }
    bool IsParameter() const { return m_Flags & JobParameter; }
    bool IsOption() const { return m_Flags & Option; }
    bool HasNoInputDisplay() const { return m_Flags & NoInputDisplay; }
    bool HasNoOutputDisplay() const { return m_Flags & NoOutputDisplay; }
    bool HasEnquote() const { return m_Flags & Enquote; }
    bool IsAlwaysDefault() const { return m_Flags & AlwaysDefault; }
    bool HasNoParentUpdate() const { return m_Flags & NoParentUpdate; }
    bool IsCommand() const { return m_Flags & Command; }

    // Settings. A fallback applies only if the setting is absent, not if it is empty.

    /// Returns an empty string if the setting is absent.
    const String& GetSetting(std::string_view name) const;
    String GetSetting(std::string_view name, std::string_view fallback) const;
    const OptionMap& GetAllSettings() const { return m_Settings; }

    const String& GetName() const { return GetSetting(Setting::Name); }
    String GetNiceName() const { return GetSetting(Setting::NiceName, GetName()); }
    const String& GetDefault() const { return GetSetting(Setting::Default); }
    String GetHelp() const;
    const String& GetAlternate() const { return GetSetting(Setting::Alternate); }
    const String& GetRestriction() const { return GetSetting(Setting::Restriction); }
    String GetPrompt() const { return GetSetting(Setting::Prompt, "Select File"); }
    String GetFilter() const { return GetSetting(Setting::Filter, "{All Files}"); }
    String Time_Format() const;

    /// Returns true for the parameter's name and, if its kind is `Alternate`, its second spelling.
    bool IsName(std::string_view name) const;

    // Reading and writing the value

    /// Reads through the get handler, if any. An empty job parameter reads as its default.
    String Get(const PlonixObject& object, const String& name) const;
    String Get(const PlonixObject& object) const { return Get(object, GetName()); }
    /// Writes through the set handler, if any. Otherwise the default is removed instead of stored.
    void Set(PlonixObject& object, const String& value) const;
    /// Returns true if `value` means the same as the default, such as "010" and "10" for an `Int`.
    bool IsDefault(const String& value) const;

    // Choices. Lookups that find nothing return an empty string.

    const Choices& GetChoices() const { return m_Choices; }
    size_t GetChoicesCount() const { return m_Choices.size(); }
    const String& GetChoice(size_t position) const;
    const String& GetChoice(const String& display) const;
    const String& GetDisplay(size_t position) const;
    /// A value that is not a choice is read as a position unless `NoParamDefault` is set. Failing
    /// that, it is its own display string.
    String GetDisplay(const String& value) const;
    /// Returns the value of a choice or a number that is written as it is displayed, such as "Paused" or
    /// "Expect to use: 1500". Ignores case. Returns any other string as it is.
    String FromDisplay(const String& text) const;

    // Booleans

    String Bool_GetValue(bool value) const;
    bool Bool_IsTrue(const String& text) const;
    String BoolOverride_GetOverrideText() const;
    String BoolOverride_ToString(plonix::BoolOverride value) const;
    String BoolOverride_ToString(signed char value) const;
    plonix::BoolOverride BoolOverride_FromString(const String& text) const;

    // Numbers

    const String& Number_GetRange() const { return GetSetting(Setting::Range); }
    void Number_GetRange(int& lowest, int& highest) const;
    void Number_GetRange(double& lowest, double& highest) const;
    /// Returns the display string of each choice, by value.
    OptionMap Number_GetSpecial() const;
    String Number_GetCustom() const { return GetSetting(Setting::Custom, "Custom:"); }
    const String& Number_GetCustomDefault() const { return GetSetting(Setting::CustomDefault); }
    const String& Number_GetNegativeCustom() const { return GetSetting(Setting::NegativeCustom); }
    const String& Number_GetNegativeCustomDefault() const
    {
        return GetSetting(Setting::NegativeCustomDefault);
    }

    // Lists. Items are packed without quoting.

    String List_GetSeparator() const { return GetSetting(Setting::Separator, ";"); }
    bool List_GetAllowEmpty() const { return GetSetting(Setting::AllowEmpty).Bool(); }
    String List_Pack(const vector<String>& items) const;
    vector<String> List_Unpack(const String& value) const;

    // Values with several fields

    String Multi_GetSeparator() const { return GetSetting(Setting::Separator, " "); }
    vector<String> Multi_GetFields() const;
    bool Multi_HasField(const String& field) const;
    String Multi_Assemble(const vector<String>& values) const;
    /// Returns at least one string per field.
    vector<String> Multi_Disassemble(const String& value) const;
    String Multi_GetField(const String& value, size_t position) const;
    String Multi_GetField(const String& value, const String& field) const;

    // Groups of sub-parameters. Lookups that find nothing return null.

    size_t GetSubParamCount() const { return m_SubParams.size(); }
    /// The sub-parameters in order, as a range of `const Parameter&`.
    auto GetSubParams() const
    {
        return m_SubParams
            | std::views::transform([](const auto& held) -> const Parameter& { return *held; });
    }
    std::shared_ptr<const Parameter> GetSubParam(size_t position) const;
    std::shared_ptr<const Parameter> GetSubParam(std::string_view name) const;
    String SubParam_GetSeparator() const { return Multi_GetSeparator(); }
    String SubParam_GetInternalSeparator() const
    {
        return GetSetting(Setting::InternalSeparator, " ");
    }
    OptionMap SubParam_StringToMap(const String& value) const;
    String SubParam_MapToString(const OptionMap& values) const;
    String SubParam_GetValue(const String& value, const String& name) const;

    // Switch the stored help, also that of sub-parameters, between full strings and help IDs.

    void ExpandHelp();
    void SimplifyHelp();

private:
    friend class MutableParameterInfo;

    void RewriteHelp(String (*rewrite)(const String&));

    TYPE m_Type;
    int m_Flags = 0;
    OptionMap m_Settings;
    Choices m_Choices;
    ParameterList m_SubParams;
};

/// The name of each kind from `None` to `LastError`, indexed by its number.
inline constexpr const char* k_ParameterTypeNames[] = {
    "None",     "Text",     "Int",        "Uint",      "Float",        "Time",
    "ID",       "Password", "Multi",      "Bool",      "BoolOverride", "Choice",
    "File",     "Dir",      "Parameters", "Separator", "TextList",     "DirList",
    "FileList", "Info",     "Alternate",  "LastError"};

/// The name of each flag, in ascending order of bits.
inline constexpr std::pair<Parameter::Flag, const char*> k_ParameterFlagNames[] = {
    {Parameter::Required, "Required"},
    {Parameter::Advanced, "Advanced"},
    {Parameter::Master, "Master"},
    {Parameter::Engine, "Engine"},
    {Parameter::Shell, "Shell"},
    {Parameter::NoParamDefault, "NoParamDefault"},
    {Parameter::JobParameter, "JobParameter"},
    {Parameter::Option, "Option"},
    {Parameter::NoInputDisplay, "NoInputDisplay"},
    {Parameter::NoOutputDisplay, "NoOutputDisplay"},
    {Parameter::Enquote, "Enquote"},
    {Parameter::AlwaysDefault, "AlwaysDefault"},
    {Parameter::NoParentUpdate, "NoParentUpdate"},
    {Parameter::Command, "Command"},
};

/// Returns the bit of a flag name, the number of a kind name, or 0. Ignores case; does not trim.
int STranslateParameterFlag(const String& name);
/// Returns the combined bits of a comma-separated list of flag names.
int TranslateParameterFlags(const String& names);

/// A handle for editing a parameter. It does not own the parameter and must not outlive it.
///
/// The setters of an empty handle do nothing. Not thread-safe.
class MutableParameterInfo : public InstanceCount<MutableParameterInfo> {
public:
    MutableParameterInfo() = default;
    explicit MutableParameterInfo(Parameter& parameter) : m_Parameter(&parameter) {}

    explicit operator bool() const { return m_Parameter; }
    const Parameter* operator->() const { return m_Parameter; }
    const Parameter* operator*() const { return m_Parameter; }

    void SetType(Parameter::TYPE type);
    /// Bit 31 is cleared.
    void SetFlags(int flags);
    /// Overwrites this parameter with a copy of the other. Throws if either handle is empty.
    void Clone(const MutableParameterInfo& other);

    // Settings

    void SetSetting(const String& name, const String& value);
    /// A nice name that is empty or equal to `name` is not stored; an earlier one then stays.
    void SetName(const String& name, const String& niceName = String::Null);
    void SetHelp(const String& text);
    void SetDefault(const String& value) { SetSetting(Setting::Default, value); }
    void SetFilter(const String& filter) { SetSetting(Setting::Filter, filter); }
    void SetPrompt(const String& prompt) { SetSetting(Setting::Prompt, prompt); }
    void SetRestriction(const String& name) { SetSetting(Setting::Restriction, name); }
    void SetAlternate(const String& name) { SetSetting(Setting::Alternate, name); }
    /// Names the get handler. Only logs a warning if that handler is not installed.
    void GetHandler(const String& name);
    /// Names the set handler. Only logs a warning if that handler is not installed.
    void SetHandler(const String& name);
    /// An empty display string is replaced with the value.
    void AddChoice(const String& value, const String& display = String::Null);
    void ClearSettingsAndChoices();

    // Settings of particular kinds

    void Bool_SetTrueValue(const String& text) { SetSetting(Setting::True, text); }
    void Bool_SetFalseValue(const String& text) { SetSetting(Setting::False, text); }
    void BoolOverride_SetOverrideText(const String& text)
    {
        SetSetting(Setting::OverrideText, text);
    }
    void Time_SetFormat(const String& format) { SetSetting(Setting::Format, format); }

    void Number_SetRange(const String& range) { SetSetting(Setting::Range, range); }
    void Number_SetRange(int lowest, int highest);
    void Number_AddSpecial(const String& value, const String& display)
    {
        AddChoice(value, display);
    }
    void Number_SetCustom(const String& label) { SetSetting(Setting::Custom, label); }
    void Number_SetCustomDefault(const String& value) { SetSetting(Setting::CustomDefault, value); }
    void Number_SetNegativeCustom(const String& label)
    {
        SetSetting(Setting::NegativeCustom, label);
    }
    void Number_SetNegativeCustomDefault(const String& value)
    {
        SetSetting(Setting::NegativeCustomDefault, value);
    }

    void List_SetSeparator(const String& separator) { SetSetting(Setting::Separator, separator); }
    void List_SetAllowEmpty(bool allow) { SetSetting(Setting::AllowEmpty, allow ? k_Yes : k_No); }
    void Multi_SetSeparator(const String& separator) { List_SetSeparator(separator); }
    void Multi_AddField(const String& name);
    void SubParam_SetSeparator(const String& separator) { List_SetSeparator(separator); }
    void SubParam_SetInternalSeparator(const String& separator)
    {
        SetSetting(Setting::InternalSeparator, separator);
    }

    // Sub-parameters. A position that is out of range yields an empty handle or does nothing.

    MutableParameterInfo NewParam(Parameter::TYPE type);
    MutableParameterInfo GetMutableSubParam(size_t position);
    /// Throws if the handle is empty.
    ParameterList& GetSubParameters();
    void MoveParam(size_t from, size_t to);
    void DeleteParam(size_t position);
    /// Removes the first sub-parameter with this name. Returns false if there is none.
    bool DeleteParam(std::string_view name);

private:
    Parameter* m_Parameter = nullptr;
};

/// Appends a new parameter to `list`.
MutableParameterInfo _NewParam(ParameterList& list, Parameter::TYPE type);

}
