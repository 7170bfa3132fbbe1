#include <zelk/mount.h>

#include <fcntl.h>
#include <mntent.h>
#include <sys/stat.h>

#include <memory>

#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/platform.h>

#include "system/erroroutput.h"

namespace zelk {
namespace {

constexpr std::chrono::seconds k_MountTimeout(60);

[[noreturn]] void FailToMount(int error, const String& reason, int osError = 0)
{
    Exception::Throw("Mount", "MountShare", error, reason, osError, String::Null, LogLevel::Debug);
}

bool IsStaleMount(const String& directory)
{
    struct stat status;
    return stat(directory.c_str(), &status) != 0
        && (errno == ESTALE || errno == EHOSTDOWN || errno == ENOTCONN);
}

void RunMountTool(const vector<String>& arguments)
{
    Path tool = arguments.front();
    if (!Process::FindExecutableInPATH(tool))
        FailToMount(Err::NotFound, "The program '" + arguments.front() + "' cannot be found");

    Process process(Process::k_ErrorPipe);
    process.Start(arguments);
    std::optional<String> errors = ReadErrorsUntilExit(process, k_MountTimeout);
    if (!errors) {
        process.Kill();
        FailToMount(Err::TimedOut, "The file server did not answer in time");
    }
    if (process.Result() == 0)
        return;
    if (errors->Trim().Empty())
        errors = SFormat("%s failed with exit code %d", tool.c_str(), process.Result());
    FailToMount(Err::CallFailed, errors->Replace("\n", " "));
}

}

bool IsMountPoint(const Path& directory)
{
    struct statx status;
    return statx(AT_FDCWD, directory.SystemName().c_str(), 0, STATX_TYPE, &status) == 0
        && (status.stx_attributes & STATX_ATTR_MOUNT_ROOT);
}

vector<MountedShare> GetMountedShares()
{
    vector<MountedShare> shares;
    const std::unique_ptr<FILE, int (*)(FILE*)> mounts(setmntent("/proc/self/mounts", "r"),
                                                       endmntent);
    mntent entry;
    char buffer[4096];
    while (mounts && getmntent_r(mounts.get(), &entry, buffer, sizeof buffer)) {
        const std::string_view type = entry.mnt_type;
        if (type == "cifs" || type == "smb3")
            shares.push_back({entry.mnt_fsname, Path(entry.mnt_dir)});
    }
    return shares;
}

void MountShare(const String& share, const Path& directory, const ShareCredentials& credentials)
{
    _CallEntry here;

    // These checks also keep either name from being read as an option.
    const String target = directory.SystemName();
    if (!target.StartsWith("/"))
        FailToMount(Err::BadArgument, "'" + directory + "' is not an absolute Linux directory");
    const String source = String(share).Replace("\\", "/");
    if (!source.StartsWith("//"))
        FailToMount(Err::BadArgument, "'" + share + "' is not a network share");

    if (IsStaleMount(target))
        RunMountTool({"umount", "-l", target});
    directory.MakeDir();

    Platform::TempEnvMap environment;
    environment.Set("USER",
                    credentials.user.Empty() ? Platform::GetCurrentUserName() : credentials.user);
    environment.Set("PASSWD", credentials.password);

    vector<String> arguments = {"mount", "-t", "cifs", source, target};
    // Without any password, the mount helper would prompt for one.
    if (credentials.password.Empty())
        arguments.insert(arguments.end(), {"-o", "password="});
    RunMountTool(arguments);
}

}
