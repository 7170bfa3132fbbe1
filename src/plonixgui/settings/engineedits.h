#pragma once

#include <functional>

#include <zelk/path.h>

#include "farm/engineinfo.h"

namespace plonix {

/// The changes of engines that the user has made and the master has not confirmed yet. What others
/// change meanwhile stays.
class EngineEdits {
public:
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

    /// Sends the engines and options that the unsent edits change, in the order of `engines`. Returns
    /// the engines whose edits are lost, because they were removed from the farm.
    vector<UID> Send(const vector<UID>& engines);
    /// What was sent may not have reached the master, and is sent again by the next Send.
    void OnDisconnected();

private:
    struct Edit {
        EngineValue value;
        EngineValue before = {}; // the record's own value when the user changed it
    };

    struct Edits {
        map<String, Edit> settings;
        map<UID, map<String, Edit, String::ciless>> options;
    };

    void SendSettings(const UID& id);
    void SendOptions(const UID& id, const UID& product);

    map<UID, Edits> m_Unsent;
    map<UID, Edits> m_Sent; // since the last connection was made
};

/// Makes the settings and options of an engine those of all new engines, and of all others that have
/// none of their own.
void SendDefaultEngine(const Engine& engine, const ProductOptions& options);

/// Writes the settings and options to a file. Only its owner can read it if it contains a password.
void SaveEngineFile(const Path& path, const Engine& engine, const ProductOptions& options);

}
