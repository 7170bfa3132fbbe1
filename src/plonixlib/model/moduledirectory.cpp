#include "model/moduledirectory.h"

#include <algorithm>

#include <zelk/file.h>
#include <zelk/filefinder.h>

namespace plonix {

vector<Path> ListModuleFiles(const String& extension)
{
    vector<Path> files;
    FileFinder finder;
    for (bool more = finder.Find(File::GetAppDir() / "Modules" / "*"); more; more = finder.Next()) {
        if (finder.Name().to_lower().EndsWith(extension))
            files.push_back(finder.Name());
    }
    std::ranges::sort(files, std::less<String>());
    return files;
}

}
