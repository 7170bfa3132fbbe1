#pragma once

#include <span>

#include <zelk/string.h>

namespace plonix {
using namespace zelk;

/// The settings of a rule's action. A flag is "1" or "0".
using Settings = map<String, String>;

enum class SettingKind { Text, Flag, Number };

struct ActionSettingRow {
    const char* key;
    SettingKind kind;
    const char* fallback; ///< If the user has never entered a value.
};

/// Describes the settings of one action. The values that the user entered last are kept in the
/// program's options and offered for the next rule.
struct ActionSettings {
    /// Returns null for an action without settings.
    static const ActionSettings* Find(int action);

    /// The main setting, which can be edited without opening the dialog.
    const ActionSettingRow& Main() const { return rows.front(); }

    Settings Remembered() const;
    void Remember(const Settings& settings) const;

    const char* section; ///< Of the options.
    const char* mainLabel;
    std::span<const ActionSettingRow> rows;
};

}
