#include <plonix/damagedfile.h>

#include <zelk/exception.h>
#include <zelk/file.h>
#include <zelk/format.h>
#include <zelk/log.h>

namespace plonix {

void PreserveDamagedFile(const Path& file, const String& description)
{
    try {
        const Path directory = file.Branch() / "invalid";
        directory.MakeDir();
        Path copy = directory / file.Leaf();
        for (int number = 2; File::Exists(copy); ++number)
            copy = directory / (file.Leaf() + SFormat(".%d", number));
        File::Copy(file, copy);
        LogWarning("Kept a copy of the damaged " + description + " as: " + copy);
    } catch (const Exception&) {
        // Already logged. The master can still start without the file.
    }
}

}
