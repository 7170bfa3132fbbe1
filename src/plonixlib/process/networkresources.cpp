#include <mutex>

#include <plonix/processjob.h>
#include <zelk/calltrace.h>
#include <zelk/file.h>
#include <zelk/filefinder.h>
#include <zelk/log.h>
#include <zelk/mount.h>
#include <zelk/tokenizer.h>

namespace plonix {

namespace {

struct NetworkResource {
    Path directory;
    String share;
};

String ResourceName(String text)
{
    return Path(text.Trim()).Dequote().TrimRight(k_AnySlash);
}

/// An unmounted mount point is an empty directory.
bool IsResourceAvailable(const Path& directory)
{
    if (!File::IsDirectory(directory))
        return false;
    if (IsMountPoint(directory))
        return true;
    FileFinder finder;
    for (bool more = finder.Find(directory / "*"); more; more = finder.Next()) {
        if (!File::IsDotOrDotDot(finder.Name().Leaf()))
            return true;
    }
    return false;
}

String DescribeResource(const NetworkResource& resource, const ShareCredentials& credentials)
{
    const String user = credentials.user.Empty() ? "current user '" + Platform::GetCurrentUserName()
                                                 : "user '" + credentials.user;
    return "'" + resource.share + "' to '" + resource.directory + "' (as " + user + "')";
}

/// Returns false if the resource is already available. Throws if it cannot be mounted.
bool MountUnlessAvailable(const NetworkResource& resource, const ShareCredentials& credentials)
{
    if (IsResourceAvailable(resource.directory))
        return false;

    // Units that start together must not mount the same share twice.
    static std::mutex& mounting = *new std::mutex;
    const std::lock_guard lock(mounting);
    if (IsResourceAvailable(resource.directory))
        return false;
    LogStatus("Trying to connect " + DescribeResource(resource, credentials));
    MountShare(resource.share, resource.directory, credentials);
    return true;
}

bool ConnectResource(Job& unit, const NetworkResource& resource,
                     const ShareCredentials& credentials)
{
    const String description = DescribeResource(resource, credentials);
    try {
        if (!MountUnlessAvailable(resource, credentials)) {
            LogInfo("Resource '" + resource.directory + "' is already available");
            return true;
        }
    } catch (const Exception& e) {
        const String reason =
            e.DebugMessage().Empty() ? e.Message() : e.Message() + ": " + e.DebugMessage();
        unit.DoWorkParameterChange(p_Note, reason);
        unit.DoWorkParameterChange(p_Note, "Unable to restore " + description);
        LogWarning("Unable to restore " + description + ": " + reason);
        return false;
    }
    LogInfo("...Success!");
    unit.DoWorkParameterChange(p_Note, "Restored resource " + description);
    return true;
}

/// `list` has entries of the form "directory = share", separated by ';'.
bool ConnectResources(Job& unit, const String& list, const ShareCredentials& credentials)
{
    for (const String& entry : StringTokenizer(list, ';').GetAll()) {
        if (!entry.Contains("=")) {
            LogWarning("Malformed resource: '" + entry + "'");
            continue;
        }
        const NetworkResource resource{ResourceName(entry.LeftFirst("=")),
                                       ResourceName(entry.RightFirst("="))};
        if (!ConnectResource(unit, resource, credentials))
            return false;
    }
    return true;
}

}

bool ProcessJob::ValidateResources()
{
    _CallEntry here;

    const ShareCredentials engine{GetOption(p_Username, /*expand=*/false),
                                  GetOption(p_Password, /*expand=*/false)};
    if (!ConnectResources(*this, GetOption(p_Resources), engine))
        return false;

    const ShareCredentials own{GetParameterString(p_Username), GetParameterString(p_Password)};
    return ConnectResources(*this, GetParameterString(p_Resources),
                            own.user.Empty() && own.password.Empty() ? engine : own);
}

}
