#pragma once

#include <zelk/string.h>

namespace plonix {

using namespace zelk;

/// The process-wide table of help strings. Products repeat the same long strings, so they store
/// short IDs instead, which every program derives from the string in the same way.
///
/// The primary master builds the farm's table and sends it to clients. Until that arrives, a
/// program keeps a local table. Thread-safe.
class DefaultHelpTexts {
public:
    DefaultHelpTexts() = delete;

    /// Registers `text` and returns its ID. Returns `text` itself if it already is an ID, or if
    /// this program is a client that has received the farm's table.
    static String TextToId(const String& text);
    /// Returns `id` itself if it is unknown.
    static String IdToText(const String& id);
    /// Replaces the farm's table.
    static void SetAll(const vector<String>& texts);
};

/// Returns the strings of the farm's table in ID order, and marks the table as unchanged.
vector<String> SGetAllHelp();
/// Returns true if the farm's table has changed since the last `SGetAllHelp`.
bool SHasHelpTableChanged();

}
