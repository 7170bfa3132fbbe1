#pragma once

#include <optional>

#include <plonix/stringhelpers.h>
#include <zelk/uid.h>

// IDs in a parameter value. The other compound values are packed and unpacked by the List_, Multi_ and
// SubParam_ members of Parameter.
namespace plonix {

using namespace zelk;

/// Returns the IDs in the order of the list. Items that are not IDs are skipped.
vector<UID> StringToUIDs(const String& text, const String& separator = ",");
set<UID> StringToUIDSet(const String& text, const String& separator = ",");

/// Joins a range of IDs with commas.
template <class Range>
String UIDsToString(const Range& ids)
{
    String text;
    for (const UID& id : ids)
        AppendSeparated(text, ",", id.ToString());
    return text;
}

/// Reads a pool's name or ID. "Whole System" gives a null ID, and an unknown name nothing.
std::optional<UID> FindPool(const String& text, const map<UID, String>& pools);

/// Returns the megabytes of a size in GB, such as "16 GB" or "1,5 GB", and any other text as it is. 1 GB
/// counts as 950 MB, so that a job with 16 GB fits a machine that is sold with as much but reports less.
String ReadMegabytes(const String& text);

}
