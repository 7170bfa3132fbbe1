#pragma once

#include <functional>
#include <optional>

#include <plonix/engine.h>
#include <plonix/handlerlist.h>

namespace plonix {

/// The changes of engines that the user has made and the master has not confirmed yet. What others
/// change meanwhile stays.
class EngineEdits : private Receiver {
public:
    /// The effective value of an engine whose own value is missing is that of the default engine.
    using Value = std::optional<String>;

    EngineEdits();
    ~EngineEdits();

    /// The engine's current record with its edits. The engine may have left the farm.
    Engine GetEngine(const UID& id) const;
    /// Its options for a product, without those at their defaults.
    OptionMap GetOptions(const UID& id, const UID& product) const;
    ProductOptions GetAllOptions(const UID& id) const;

    /// Records what `change` does to the settings of an engine. Core counts are limited to those of
    /// its machine.
    void Change(const UID& id, const std::function<void(Engine&)>& change);
    /// The same for a user who saw the engine as `shown`. What others have added to its lists since
    /// then, or removed from them, stays so.
    void Change(const UID& id, const std::function<void(Engine&)>& change, const Engine& shown);
    void SetOption(const UID& id, const UID& product, const String& name, const String& value);
    /// Replaces all options. Products that are not installed keep theirs.
    void SetAllOptions(const UID& id, const ProductOptions& options);

    /// Gives an engine all settings and options of another one. The note stays.
    void Copy(const UID& from, const UID& to);
    /// The settings of the default engine, and no options.
    void Reset(const UID& id);
    bool IsDefault(const UID& id) const;
    void RemovePool(const UID& pool);

    /// Sends the engines and options that the unsent edits change, in the order of `engines`.
    void Send(const vector<UID>& engines);
    /// What was sent may not have reached the master, and is sent again by the next Send.
    void OnDisconnected();

private:
    struct Unsent {
        Value value;
        Value before; // the record's own value when the user changed it
    };

    /// The record's own value, followed by those that were sent and not reported yet.
    using Sent = deque<Value>;

    template <class Edit>
    struct Edits {
        map<String, Edit> settings;
        map<UID, map<String, Edit, String::ciless>> options;
    };

    /// The record and the options as they will be once the master has handled everything.
    Engine GetSentEngine(const UID& id) const;
    OptionMap GetSentOptions(const UID& id, const UID& product) const;
    void SendSettings(const UID& id);
    void SendOptions(const UID& id, const UID& product);
    void OnReport(const UID& id);

    map<UID, Edits<Unsent>> m_Unsent;
    map<UID, Edits<Sent>> m_Sent;
};

/// Makes the settings and options of an engine those of all new engines, and of all others that have
/// none of their own.
void SendDefaultEngine(const Engine& engine, const ProductOptions& options);

}
