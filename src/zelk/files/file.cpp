#include <zelk/file.h>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include <zelk/calltrace.h>

namespace zelk {
namespace {

int OpenFlags(int mode)
{
    int flags = O_CLOEXEC | O_NOCTTY;
    if (mode & File::k_Write) {
        flags |= mode & File::k_Read ? O_RDWR : O_WRONLY;
        flags |= mode & File::k_Truncate ? O_TRUNC : 0;
        flags |= mode & File::k_Append ? O_APPEND : 0;
    }
    flags |= mode & File::k_Create ? O_CREAT : 0;
    flags |= mode & File::k_Exclusive ? O_CREAT | O_EXCL : 0;
    return flags;
}

/// open() succeeds on a directory in read mode; only the first read would fail.
bool IsOpenFolder(int descriptor)
{
    struct stat info;
    return fstat(descriptor, &info) == 0 && S_ISDIR(info.st_mode);
}

}

FileException::FileException(const Path& file, const String& module, const String& method,
                             int error, const String& message, LogLevel level, int osError)
    : TransportException(module, method, error, message, level, osError),
      m_File(file)
{
}

void FileException::Throw(const Path& file, const String& module, const String& method, int error,
                          const String& message, LogLevel level, int osError)
{
    LogAndThrow(FileException(file, module, method, error, message, level, osError));
}

String FileException::DisplayAsString() const
{
    return TextAbout(k_File, m_File);
}

String FileException::DisplayAsHtml() const
{
    return HtmlAbout(k_File, m_File);
}

File::File(const Path& name, int mode)
{
    SetFilename(name, mode);
}

File::File(int descriptor, int mode)
{
    SetToFile(descriptor, mode);
}

File::File(const File& other) : Stream::Transport(), m_Name(other.m_Name), m_Mode(other.m_Mode) {}

File& File::operator=(const File& other)
{
    if (this != &other) {
        CeaseUsing();
        m_Name = other.m_Name;
        m_Mode = other.m_Mode;
        ExceptionLevel(other.ExceptionLevel());
    }
    return *this;
}

File::~File()
{
    File::CeaseUsing();
}

void File::SetMode(int mode)
{
    m_Mode = mode & (k_Read | k_Write) ? mode : mode | k_Read;
}

void File::SetFilename(const Path& name, int mode, bool open)
{
    CeaseUsing();
    m_Name = name;
    SetMode(mode);
    if (open)
        BeginUsing();
}

void File::SetToFile(int descriptor, int mode, const Path& name)
{
    CeaseUsing();
    if (descriptor < 0)
        return;
    if (!(mode & (k_Read | k_Write)))
        RaiseException("SetToFile", Err::BadArgument,
                       "You must provide a mode for the Attached file number", 0);

    m_Name = name;
    m_Mode = mode;
    m_Descriptor = descriptor;
}

void File::BeginUsing()
{
    _CallEntry here;

    if (!Initialized())
        RaiseException("BeginUsing", Err::WrongState,
                       "You must call Startup before using Zelk files", 0);
    if (m_Name.Empty())
        RaiseException("BeginUsing", Err::NotOpened, "Cannot open empty filename", 0);
    CeaseUsing();

    if (m_Mode & k_Exclusive) {
        if (TryOpen(m_Name, m_Mode))
            return;
        if (errno == EEXIST)
            RaiseException("BeginUsing", Err::AlreadyExists, "File already exists", k_LastOSError);
    } else {
        // Try without k_Create first: in a sticky directory, the kernel can reject O_CREAT on
        // another user's existing file (fs.protected_regular).
        if (TryOpen(m_Name, m_Mode & ~k_Create))
            return;
        if (m_Mode & k_AltFolders && OpenAlternative())
            return;
        if (m_Mode & k_Create && TryOpen(m_Name, m_Mode))
            return;
    }
    RaiseException("BeginUsing", Err::NotFound, "File not found", k_LastOSError);
}

bool File::TryOpen(const Path& name, int mode)
{
    constexpr mode_t readAndWrite = 0666; // reduced by the umask

    const String systemName = name.SystemName();
    m_Descriptor = TEMP_FAILURE_RETRY(open(systemName.c_str(), OpenFlags(mode), readAndWrite));
    if (m_Descriptor >= 0 && IsOpenFolder(m_Descriptor)) {
        CeaseUsing();
        errno = EISDIR;
    }
    if (m_Descriptor >= 0)
        return true;
    if (errno != ENOENT && errno != ENOTDIR && errno != EEXIST)
        RaiseException("TryOpen", Err::NotOpened, "Could not open file", k_LastOSError);
    return false;
}

bool File::OpenAlternative()
{
    const Path leaf = m_Name.Leaf();
    for (const Path& folder : GetAltPaths()) {
        const Path candidate = folder / leaf;
        if (!Exists(candidate))
            continue;

        const bool copyFirst = m_Mode & k_Create && !(m_Mode & k_InPlace);
        if (copyFirst)
            Copy(candidate, m_Name, true);
        const Path& name = copyFirst ? m_Name : candidate;
        if (TryOpen(name, m_Mode & ~k_Create)) {
            m_Name = name;
            return true;
        }
    }
    return false;
}

void File::CeaseUsing()
{
    if (m_Descriptor >= 0)
        close(std::exchange(m_Descriptor, -1));
}

int64 File::Seek(int64 offset, Stream::SeekMode mode)
{
    constexpr int origins[] = {SEEK_SET, SEEK_CUR, SEEK_END};
    const off_t position = lseek(m_Descriptor, offset, origins[mode]);
    if (position < 0)
        RaiseException("Seek", Err::CallFailed, "Failed with bad file descriptor", k_LastOSError);
    return position;
}

int File::Read(unsigned char* buffer, int count)
{
    if (!OpenForRead())
        RaiseException("Read", Err::WrongState, "File not open for reading", 0);

    const ssize_t done = TEMP_FAILURE_RETRY(read(m_Descriptor, buffer, count));
    if (done < 0)
        RaiseException("Read", Err::ReadFailed, "read failed", k_LastOSError);
    return static_cast<int>(done);
}

int File::Write(const unsigned char* buffer, int count)
{
    if (!OpenForWrite())
        RaiseException("Write", Err::WrongState, "File not open for writing", 0);

    // After a partial write, the next call reports the error, if there is one.
    for (int done = 0; done < count;) {
        const ssize_t part = TEMP_FAILURE_RETRY(write(m_Descriptor, buffer + done, count - done));
        if (part < 0)
            RaiseException("Write", Err::WriteFailed, "write failed", k_LastOSError);
        done += static_cast<int>(part);
    }
    return count;
}

int64 File::Size() const
{
    struct stat info;
    return fstat(m_Descriptor, &info) == 0 ? info.st_size : 0;
}

void File::Sync()
{
    // Pipes and terminals cannot be synced and return EINVAL.
    if (fsync(m_Descriptor) != 0 && errno != EINVAL)
        RaiseException("Sync", Err::WriteFailed, "Could not write the file to the disk",
                       k_LastOSError);
}

void File::Truncate(int64 size)
{
    if (TEMP_FAILURE_RETRY(ftruncate(m_Descriptor, size)) != 0)
        RaiseException("Truncate", Err::WriteFailed, "Could not truncate the file", k_LastOSError);
}

void File::RaiseException(const String& method, int error, const String& message, int osError) const
{
    FileException::Throw(m_Name.Leaf(), "File", method, error, message, ExceptionLevel(), osError);
}

}
