#include <zelk/file.h>

#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>

#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/platform.h>

namespace zelk {
namespace {

constexpr const char* k_Vendor = "Kestvale";

/// World-writable and sticky: every user can create files but delete only their own.
constexpr int k_SharedDirectoryMode = 01777;

constinit std::atomic<int> s_Starts = 0;

String& ProgramName()
{
    static String& name = *new String;
    return name;
}

/// Returns the directory of the executable, with symbolic links resolved.
Path FindAppDir()
{
    std::error_code ignored;
    return Path(read_symlink(std::filesystem::path("/proc/self/exe"), ignored).string())
        .Branch(true, true);
}

/// Returns the program's directory under `$variable` if that is set, or under `standard`/Kestvale.
Path DataFolder(const char* variable, const Path& standard)
{
    const Path base = Platform::GetEnv(variable);
    return (base.Empty() ? standard / k_Vendor : base) / ProgramName() + '/';
}

Path UserConfigFolder()
{
    const Path named = Platform::GetEnv("XDG_CONFIG_HOME");
    return named.Empty() ? Path("~/.config").ExpandSpecial() : named;
}

/// Checked in advance so that no error is logged: it is normal that only root can create the
/// machine-wide directory.
bool ExistsOrCanBeCreated(const Path& folder)
{
    Path ancestor = folder;
    while (!ancestor.Empty() && !File::Exists(ancestor))
        ancestor = ancestor.Branch(true, true);
    return ancestor.Empty() || ancestor == folder
        || euidaccess(ancestor.SystemName().c_str(), W_OK) == 0;
}

bool MakeDataFolder(const Path& folder, int mode)
{
    try {
        if (!ExistsOrCanBeCreated(folder))
            return false;
        folder.MakeDir(mode);
        return true;
    } catch (const FileException&) {
        return false;
    }
}

void PrepareDataFolder(const Path& folder, const char* kind, int mode)
{
    if (!MakeDataFolder(folder, mode))
        LogWarning(
            SFormat("Could not create %s folder. No %s folder will be available", kind, kind));
    LogDebug(SFormat("File::Startup setting s_%sDir = ", kind) + folder);
}

const Path& FolderOrThrow(const Path& folder, const char* kind)
{
    if (!File::Initialized() || folder.Empty())
        Exception::Throw("File", SFormat("Get%sDir", kind), Err::WrongState,
                         SFormat("No %s Folder available", kind));
    return folder;
}

}

Path File::s_AppDir;
Path File::s_MachineDir;
Path File::s_UserDir;
list<Path> File::s_AltPaths;

bool File::Startup(const String& argv0, String& appName)
{
    _CallEntry here;

    if (s_Starts++ > 0) {
        appName = ProgramName();
        return true;
    }

    appName = ProgramName() = Path(argv0).Leaf(false);
    LogDebug("Discovered app name " + appName);
    s_AppDir = FindAppDir();
    LogDebug("File::Startup setting s_AppDir = " + s_AppDir + " (from " + argv0 + ")");

    s_MachineDir = DataFolder("PLONIX_MACHINE_FOLDER_BASE", "/var/lib");
    PrepareDataFolder(s_MachineDir, "Machine", k_SharedDirectoryMode);
    s_UserDir = DataFolder("PLONIX_USER_FOLDER_BASE", UserConfigFolder());
    PrepareDataFolder(s_UserDir, "User", 0);

    s_AltPaths = {s_UserDir, s_MachineDir, s_AppDir};
    return true;
}

void File::Cleanup()
{
    // Keep the paths, because running threads may still read them.
    if (--s_Starts == 0)
        LogDebug("File::Cleanup - releasing File resources" + _GetCallStack());
}

bool File::Initialized()
{
    return s_Starts > 0;
}

const Path& File::GetMachineDir()
{
    return FolderOrThrow(s_MachineDir, "Machine");
}

const Path& File::GetUserDir()
{
    return FolderOrThrow(s_UserDir, "User");
}

Path File::GetTempDir()
{
    const Path named = Platform::GetEnv("TMPDIR");
    const Path base = named.Empty() ? Path("/tmp") : named;
    const Path folder = base / SFormat("plonix-%u", geteuid());

    // Create the parent now. Otherwise a later MakeDir would create our directory along with it,
    // and without mode 0700.
    std::error_code ignored;
    create_directories(std::filesystem::path(base.SystemName().c_str()), ignored);

    // Another user could have created this directory in order to read our files.
    const String name = folder.SystemName();
    struct stat info;
    if (mkdir(name.c_str(), S_IRWXU) != 0 && lstat(name.c_str(), &info) == 0
        && (!S_ISDIR(info.st_mode) || info.st_uid != geteuid()))
        FileException::Throw(folder, "File", "GetTempDir", Err::NotOpened,
                             "The temporary folder belongs to somebody else");
    return folder + '/';
}

}
