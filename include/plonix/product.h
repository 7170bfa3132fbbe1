#pragma once

#include <functional>
#include <memory>
#include <ranges>

#include <plonix/command.h>
#include <plonix/parameter.h>
#include <zelk/uid.h>

namespace zelk {
class InStream;
class OutStream;
}

namespace plonix {

/// The definition of one job type: its names, its parameters and the commands offered on its jobs.
///
/// Any number of threads can read a product that is not being edited, and an installed product is
/// never edited. A plain copy shares its parameters and commands with the source; edit a
/// `DeepCopy` instead.
class Product : public InstanceCount<Product> {
public:
    enum DispatchQueue : int { GeneralPurpose = 0, LargeFileTransfer = 1, Maintenance = 2 };

    using Aliases = set<String, String::ciless>;
    /// For each parameter that triggers auto-detection, the templates of the values to fill in.
    using AutoDetectStrings = map<String, OptionMap>;

    using GetHandler = std::function<String(const PlonixObject& object, const String& name)>;
    using SetHandler =
        std::function<void(PlonixObject& object, const String& name, const String& value)>;

    /// With `standardParameters`, the first `NewParam` adds the standard job parameters first.
    Product(const String& className, const UID& type, bool standardParameters = true);

    /// Returns a copy that shares nothing with this product.
    std::shared_ptr<Product> DeepCopy() const;

    // Identity

    const UID& GetType() const { return m_Type; }
    void SetType(const UID& type) { m_Type = type; }
    /// The name of the job class in the `JobFactory`.
    const String& Class() const { return m_Class; }
    void SetClass(const String& className) { m_Class = className; }
    const String& Name() const { return m_Name; }
    void SetName(const String& name) { m_Name = name; }
    const Aliases& GetAliases() const { return m_Aliases; }
    /// Trims the alias.
    void AddAlias(const String& alias);
    void SetAliases(Aliases aliases) { m_Aliases = std::move(aliases); }
    /// Returns true for the name and every alias, ignoring case.
    bool IsName(std::string_view name) const;

    // Help

    String ShortHelp() const;
    String LongHelp() const;
    void SetHelp(const String& shortHelp, const String& longHelp);
    /// The help as it is stored and serialised: either a help ID or the full string.
    const String& StoredShortHelp() const { return m_ShortHelp; }
    const String& StoredLongHelp() const { return m_LongHelp; }
    /// These two also change the parameters and commands, which must therefore not be shared.
    void ExpandHelp();
    void SimplifyHelp();

    // Dispatch and auto-detection

    bool DefaultEnabled() const { return m_DefaultEnabled; }
    void SetDefaultEnabled(bool enabled) { m_DefaultEnabled = enabled; }
    DispatchQueue Queue() const { return m_Queue; }
    void SetQueue(DispatchQueue queue) { m_Queue = queue; }
    const AutoDetectStrings& GetAutoDetectStrings() const { return m_AutoDetect; }
    void SetAutoDetectStrings(AutoDetectStrings rules) { m_AutoDetect = std::move(rules); }

    // Top-level parameters. Lookups that find nothing return null or an empty handle.

    size_t GetParamCount() const { return m_Params.size(); }
    /// The parameters in order, as a range of `const Parameter&`.
    auto GetParams() const
    {
        return m_Params
            | std::views::transform([](const auto& held) -> const Parameter& { return *held; });
    }
    std::shared_ptr<const Parameter> GetParam(size_t position) const;
    /// Returns the first parameter with this name or second spelling, ignoring case.
    std::shared_ptr<const Parameter> GetParam(std::string_view name) const;
    /// Like `GetParam` without the reference counting. Valid while the product holds the parameter.
    const Parameter* FindParam(std::string_view name) const;

    MutableParameterInfo NewParam(Parameter::TYPE type);
    MutableParameterInfo GetMutableParam(size_t position);
    MutableParameterInfo GetMutableParam(std::string_view name);
    void MoveParam(size_t from, size_t to);
    void DeleteParam(size_t position);
    /// Removes every parameter with this name.
    void DeleteParam(std::string_view name);
    /// Controls whether `NewParam` on an empty product adds the standard job parameters first.
    void SetStandardParameters(bool add) { m_StandardParameters = add; }
    bool AddsStandardParameters() const { return m_StandardParameters; }

    /// Builds the name index and the list of path parameters. Installation calls this; a product
    /// without an index searches its parameters in order.
    void BuildIndex();
    /// Drops the index. Every operation that can change a parameter calls this.
    void ClearCache() { m_Index.reset(); }
    /// Returns the parameters that can hold paths: files, directories, lists of them, and groups.
    /// Empty unless the product has an index.
    std::span<const std::shared_ptr<const Parameter>> PathParameters() const;

    // Defaults

    /// Returns false if there is no such parameter.
    bool IsDefaultParam(std::string_view name, const String& value) const;
    void FilterOutDefaults(OptionMap& values) const;
    /// Sets the defaults of engine options, and ignores other names. Replaces the affected
    /// parameters with copies, so products that shared them do not change.
    void SetDefaults(const OptionMap& defaults);
    /// Takes a list such as "A=1;B=two".
    void OverrideDefaults(const String& overrides);
    /// Takes a list such as "A=Required,Advanced;B=Option". The listed flags replace the old ones.
    void OverrideFlags(const String& overrides);

    // Commands. A position that is out of range yields null or does nothing.

    unsigned GetCommandCount() const { return static_cast<unsigned>(m_Commands.size()); }
    std::shared_ptr<const Command> GetCommand(size_t position) const;
    std::shared_ptr<Command> GetMutableCommand(size_t position);
    std::shared_ptr<Command> AddCommand(int flags = 0);
    void MoveCommand(size_t from, size_t to);
    void DeleteCommand(size_t position);
    /// Removes the first command with this name.
    void DeleteCommand(std::string_view name);

    // The process-wide handlers that parameters name. Thread-safe; names are case-sensitive.

    static void InstallGetHandler(const String& name, GetHandler handler);
    static void InstallSetHandler(const String& name, SetHandler handler);

private:
    friend std::shared_ptr<Product> SLoadProduct(InStream& in);

    struct Index;

    /// Returns the number of parameters if there is no match.
    size_t PositionOf(std::string_view name) const;

    UID m_Type;
    String m_Class;
    String m_Name;
    Aliases m_Aliases;
    String m_ShortHelp;
    String m_LongHelp;
    bool m_DefaultEnabled = true;
    DispatchQueue m_Queue = GeneralPurpose;
    AutoDetectStrings m_AutoDetect;
    bool m_StandardParameters;
    ParameterList m_Params;
    vector<std::shared_ptr<Command>> m_Commands;
    std::shared_ptr<const Index> m_Index;
};

const char* DispatchQueueName(Product::DispatchQueue queue);

/// Writes the binary form, which messages and the master's product database use.
void SSaveProduct(const Product& product, OutStream& out);
/// Reads the binary form from a stream in binary-string mode. Throws if the data is damaged.
std::shared_ptr<Product> SLoadProduct(InStream& in);

}
