#pragma once

#include <functional>
#include <optional>

#include <plonix/engine.h>

namespace plonix {

/// The changes of engines that the user has made and not sent yet. What others change meanwhile stays.
class EngineEdits {
public:
    /// The effective value of an engine whose own value is missing is that of the default engine.
    using Value = std::optional<String>;

    /// The engine's current record with its edits. The engine may have left the farm.
    Engine GetEngine(const UID& id) const;
    /// Its options for a product, without those at their defaults.
    OptionMap GetOptions(const UID& id, const UID& product) const;
    ProductOptions GetAllOptions(const UID& id) const;

    /// Records what `change` does to the settings of an engine. Core counts are limited to those of
    /// its machine.
    void Change(const UID& id, const std::function<void(Engine&)>& change);
    void SetOption(const UID& id, const UID& product, const String& name, const String& value);
    /// Replaces all options. Products that are not installed keep theirs.
    void SetAllOptions(const UID& id, const ProductOptions& options);

    /// Gives an engine all settings and options of another one. The note stays.
    void Copy(const UID& from, const UID& to);
    /// The settings of the default engine, and no options.
    void Reset(const UID& id);
    bool IsDefault(const UID& id) const;
    void RemovePool(const UID& pool);

    /// Sends the engines and options that differ from their current records, in the order of
    /// `engines`, and forgets the edits.
    void Send(const vector<UID>& engines);

private:
    struct Changes {
        map<String, Value> settings;
        vector<UID> poolsBefore; // those of the record when the user changed them
        map<UID, map<String, Value, String::ciless>> options;
    };

    void SendOptions(const UID& id, const UID& product) const;

    map<UID, Changes> m_Changes;
};

/// Makes the settings and options of an engine those of all new engines, and of all others that have
/// none of their own.
void SendDefaultEngine(const Engine& engine, const ProductOptions& options);

}
