// The path configuration file for a local copy of a 3ds Max scene.

#include <plonix/localcopies.h>
#include <zelk/calltrace.h>
#include <zelk/filefinder.h>
#include <zelk/format.h>
#include <zelk/inifile.h>
#include <zelk/log.h>
#include <zelk/regularfile.h>

#include "modules/max.h"

namespace plonix::maxmodule {
namespace {

constexpr const char* k_BitmapDirs = "BitmapDirs";

/// Appends `directory` and then those below it, depth first.
void GatherDirectories(const Path& directory, vector<Path>& directories)
{
    LogDebug("... " + directory);
    directories.push_back(directory);

    FileFinder entry;
    for (bool found = entry.Find(directory / "*"); found; found = entry.Next()) {
        if (!entry.IsDirectory())
            continue;
        if (File::IsSymbolicLink(entry.Name()))
            directories.push_back(entry.Name()); // not entered, since links can form cycles
        else
            GatherDirectories(entry.Name(), directories);
    }
}

void GatherBitmapDirs(const IniFile& file, vector<Path>& directories)
{
    // The order is the search order, so "Dir10" must follow "Dir9" rather than "Dir1".
    const IniFile::Keys section = file.GetSection(k_BitmapDirs);
    vector<std::pair<String, String>> keys(section.begin(), section.end());
    std::ranges::stable_sort(keys, {}, [](const auto& key) { return key.first.Length(); });

    for (const auto& [key, directory] : keys) {
        LogDebug("... " + directory);
        directories.push_back(directory);
    }
}

/// Returns false if there is nothing to write.
bool WritePathFile(const Path& local, const Path& source, const Path& sceneDirectory)
{
    const auto original = RegularFile::FindCurrent(source);
    vector<Path> directories;
    LogStatus("Max.px searching the original folder: " + sceneDirectory);
    if (!sceneDirectory.Empty())
        GatherDirectories(sceneDirectory, directories);

    IniFile file;
    if (File::Exists(source)) {
        LogInfo("Max.px loading original path file: " + source);
        file.Load(source);
        GatherBitmapDirs(file, directories);
    }
    if (directories.empty()) {
        LogDebug("... No path folders");
        return false;
    }

    for (size_t i = 0; i < directories.size(); ++i) {
        const String key = SFormat("Dir%zu", i);
        LogDebug("... " + key + " = " + directories[i]);
        file.SetValue(k_BitmapDirs, key, directories[i]);
    }
    LogDebug("... Saving path file: " + local);
    file.Save(local);
    // Like a copy, because the file server's clock can be behind.
    File::SetModified(local, original ? original->modified : Time());
    return true;
}

}

Path MakeLocalPathFile(const Job& job)
{
    _CallEntry here;

    const auto expand = [&](const char* text) {
        return Path(job.FormatStringWithParameters(text));
    };
    const Path source = expand("$(PathFile.Dequote)");
    const Path local = expand("$(Scene.Dequote.CopyLocally.Path)") / "Paths.mxp";
    const Path sceneDirectory = expand("$(Scene.Dequote)").Branch();
    try {
        if (localcopies::IsUpToDate(local, source) || WritePathFile(local, source, sceneDirectory))
            return local;
    } catch (const Exception&) {
        // The failure has been logged, and the scene may not need the directories.
    }
    return source;
}

}
