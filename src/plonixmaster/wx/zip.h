#pragma once

#include <optional>
#include <string>
#include <vector>

// ZIP archives with UTF-8 names and comments. All functions are thread-safe.
namespace plonix {

struct ZipEntry {
    std::string name;
    std::string contents;
};

/// Returns an archive whose entries have the current time. Throws on failure.
std::string PackZip(const std::vector<ZipEntry>& entries, const std::string& comment);

/// Returns nothing if the archive has no such entry. Throws if it is damaged.
std::optional<std::string> UnpackZipEntry(const std::string& archive, const std::string& name);

/// Returns an empty string if the archive is damaged.
std::string ZipComment(const std::string& archive);

}
