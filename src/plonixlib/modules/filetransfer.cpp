// Copies or moves one file on an engine, after downloading it from another machine if necessary.

#include <plonix/fileserver.h>
#include <plonix/modules.h>
#include <plonix/singledistributor.h>
#include <zelk/format.h>
#include <zelk/instream.h>
#include <zelk/log.h>
#include <zelk/outstream.h>

#include "modules/moduleloader.h"
#include "process/download.h"

namespace plonix {
namespace {

enum class FileOperation { Move = 0, Copy = 1 };

/// The block that follows the job's values in its binary form. It repeats five of them.
struct TransferBlock {
    static constexpr int k_Revision = 1;

    explicit TransferBlock(const Job& job)
    {
        // A block holds 64 KB. Longer strings are no paths, and are complete in the values.
        constexpr int k_LongestString = 16 << 10;

        const Job::RawValuesScope raw;
        source = job.GetParameterString(p_Source).Left(k_LongestString);
        target = job.GetParameterString(p_Target).Left(k_LongestString);
        operation = static_cast<signed char>(job.GetParameterString(p_Operation).Int());
        overwrite = job.GetParameterString(p_Overwrite).Bool();
        server = job.GetParameterString(p_ServerID).Left(k_LongestString);
    }

    void Write(OutStream& out) const
    {
        const OutStream::Marker block(out, k_Revision);
        out.Put(source);
        out.Put(target);
        out.Put(operation);
        out.Put(overwrite);
        out.Put(server);
    }

    void Read(InStream& in)
    {
        InStream::Block block(in);
        block.Get(source);
        block.Get(target);
        block.Get(operation);
        block.Get(overwrite);
        if (block.Revision() != 0)
            block.Get(server);
    }

    OptionMap ToValues() const
    {
        return {{p_Source, source},
                {p_Target, target},
                {p_Operation, SFormat("%d", operation)},
                {p_Overwrite, overwrite ? "1" : "0"},
                {p_ServerID, server}};
    }

    Path source;
    Path target;
    signed char operation;
    bool overwrite;
    String server;
};

int64 SizeOrZero(const Path& file)
{
    // File::Size logs a warning for anything but a file.
    const bool isFile = File::Exists(file) && !File::IsDirectory(file);
    return isFile ? std::max<int64>(File::Size(file), 0) : 0;
}

String DescribeFileSize(int64 bytes)
{
    if (bytes == 0)
        return "Unknown size";
    for (const char* unit : {"B", "KB", "MB"}) {
        if (bytes < 1024)
            return SFormat("%lld %s", bytes, unit);
        bytes /= 1024;
    }
    return SFormat("%lld GB", bytes);
}

[[noreturn]] void RefuseTransfer(const String& reason)
{
    Exception::Throw("FileTransferJob", "Execute", Err::BadArgument, reason);
}

/// A word such as "Copy" must not be read as 0, which would remove the source.
FileOperation ParseFileOperation(const String& value)
{
    const String number = String(value).Trim();
    if (number != "0" && number != "1")
        RefuseTransfer("File Transfer Job has an invalid operation ID: " + value);
    return FileOperation{number.Int()};
}

/// Returns the file to write. `target` may name the directory for a file called `name`.
Path ResolveTransferTarget(const Path& target, const Path& name)
{
    if (!target.DenotesFolder() && !File::IsDirectory(target))
        return target;

    const Path file = target / name;
    LogDebug("FileTransferJob adjusting target to file: " + file);
    return file;
}

void CheckTransfer(const Path& source, const Path& target)
{
    if (source.Empty() || !File::Exists(source))
        RefuseTransfer("The source does not exist: " + source);
    if (target.Empty())
        RefuseTransfer("The transfer has no target");
    if (File::IsDirectory(target))
        RefuseTransfer("The target is a directory: " + target);
    if (File::IsSameFile(source, target))
        RefuseTransfer("The source and the target are the same file: " + target);
}

class FileTransferJob : public Job {
public:
    bool GetParameter(const String& name, String& value) const override;
    void PackObject(OutStream& out) const override;
    void UnpackObject(InStream& in, unsigned int version) override;

    int Execute() override;
    /// Stops a download. A local copy or move always runs to its end.
    void Interrupt(int status) override;

private:
    Distributor& DoGetDistributor() override { return m_Distributor; }

    Path Expanded(const char* parameter) const
    {
        return Path(FormatStringWithParameters(GetParameterString(parameter))).Dequote();
    }
    std::optional<UID> Server() const;

    int DownloadAndCopy(const UID& server);
    void Transfer(FileOperation operation, const Path& source, const Path& name) const;

    SingleDistributor m_Distributor;
    Trigger m_DownloadEnded;
    std::atomic<bool> m_Downloaded = false;
    std::atomic<int> m_InterruptStatus = 0;
};

bool FileTransferJob::GetParameter(const String& name, String& value) const
{
    if (!(name %= p_JobSummary))
        return Job::GetParameter(name, value);

    const int64 written = SizeOrZero(Expanded(p_Target));
    value = DescribeFileSize(written > 0 ? written : SizeOrZero(Expanded(p_Source)));
    return true;
}

void FileTransferJob::PackObject(OutStream& out) const
{
    Job::PackObject(out);
    TransferBlock(*this).Write(out);
}

void FileTransferJob::UnpackObject(InStream& in, unsigned int version)
{
    const PlonixObject before(*this);
    Job::UnpackObject(in, version);

    TransferBlock block(*this);
    const OptionMap unpacked = block.ToValues();
    try {
        block.Read(in);
    } catch (const Exception&) {
        Clone(before);
        throw;
    }

    for (const auto& [name, value] : block.ToValues()) {
        if (value != unpacked.at(name))
            SetParameter(name, value);
    }
}

std::optional<UID> FileTransferJob::Server() const
{
    UID server;
    return server.FromString(Expanded(p_ServerID)) ? std::optional(server) : std::nullopt;
}

int FileTransferJob::Execute()
{
    _CallEntry here;

    try {
        if (const std::optional<UID> server = Server())
            return DownloadAndCopy(*server);

        const Path source = Expanded(p_Source);
        Transfer(ParseFileOperation(GetParameterString(p_Operation)), source, source.Leaf());
        return JobStatus::Complete;
    } catch (const Exception& e) {
        if (e.OSError() != 0)
            DoWorkParameterChange(p_Note, Exception::TranslateOSError(e.OSError()));
        DoWorkParameterChange(p_Note, e.Message());
        return JobStatus::Unsuccessful;
    }
}

int FileTransferJob::DownloadAndCopy(const UID& server)
{
    const Path source = Expanded(p_Source);
    const std::optional<Download> download = AwaitDownload(
        m_DownloadEnded, [&] { return FileServer::Request(server, source, /*follow=*/false); });
    m_Downloaded = true;

    if (!download || m_InterruptStatus != 0)
        return m_InterruptStatus;
    const FileReceivedEvt& received = download->result;
    if (received.status != 0)
        RefuseTransfer("Unable to download '" + source + "': " + received.statusText);

    const Path name = received.remotePath.Dequote().Leaf();
    if (Expanded(p_Target).Empty())
        File::Move(received.localFile,
                   received.localFile.Branch() / (ID().ToString() + "_" + name));
    else
        Transfer(FileOperation::Copy, received.localFile, name);
    return JobStatus::Complete;
}

void FileTransferJob::Transfer(FileOperation operation, const Path& source, const Path& name) const
{
    const Path target = ResolveTransferTarget(Expanded(p_Target), name);
    CheckTransfer(source, target);

    const Path directory = target.Branch();
    LogDebug("FileTransferJob checking for target folder: " + directory);
    if (!directory.Empty())
        directory.MakeDir();

    const bool overwrite = GetParameterString(p_Overwrite).Bool();
    const String verb = operation == FileOperation::Move ? "move" : "copy";
    LogStatus("Starting file " + verb + " operation '" + source + "' -> '" + target + "'");
    if (operation == FileOperation::Copy)
        File::Copy(source, target, /*failIfExists=*/!overwrite);
    else if (overwrite)
        File::MoveReplacing(source, target);
    else
        File::Move(source, target);
    LogDebug("...Finished file " + verb + " operation");
}

void FileTransferJob::Interrupt(int status)
{
    if (m_Downloaded || !Server())
        return LogWarning("This file transfer cannot be aborted");

    SetStatus(status);
    m_InterruptStatus = status;
    LogStatus("Aborting download of " + GetParameterString(p_Source));
    m_DownloadEnded.Signal();
}

constexpr ProductIdentity k_TransferIdentity = {
    .className = "Large File Transfer",
    .name = "Large File Transfer",
    .aliases = "lft,copy,move",
    .shortHelp = "Queue file copy or move operations",
    .longHelp = "Queue large file transfers in order to limit the number of large transfers that "
                "may happen on your network at one time. These jobs are queued and distributed "
                "separately from other Jobs, and do not affect the Engine's ability to do other "
                "work.",
};

constexpr ParameterRow k_TransferRows[] = {
    {.name = "Transfer Details", .type = Parameter::Separator, .flags = Parameter::JobParameter},
    {.name = p_Source,
     .type = Parameter::File,
     .flags = Parameter::JobParameter | Parameter::Required,
     .help = "The source for the file operation. If you supply a server ID, the path is relative "
             "to that Server. Otherwise, paths are relative to the Engine that will be doing the "
             "operation. "},
    {.name = p_Target,
     .type = Parameter::File,
     .flags = Parameter::JobParameter | Parameter::Required,
     .help = "The target for the file operation. Paths are relative to the Engine that will be "
             "doing the operation. If you supply a server ID, this path is optional (the file will "
             "be placed in the temp folder if a server ID is supplied but a target path is not)."},
    {.name = p_Operation,
     .type = Parameter::Choice,
     .flags = Parameter::JobParameter,
     .defaultValue = "1",
     .help = "The type of file operation to perform.",
     .choices = {{"0", "Move/Rename"}, {"1", "Copy"}}},
    {.name = p_ServerID,
     .niceName = "Server ID",
     .type = Parameter::ID,
     .flags = Parameter::JobParameter,
     .help = "The ID of a server to download the file from. The Master translates it to a machine. "
             "The source path is relative to that machine, which must have been granted permission "
             "to serve the file. Without a target, the file is copied to the temp folder."},
    {.name = p_Overwrite,
     .type = Parameter::Bool,
     .flags = Parameter::JobParameter,
     .defaultValue = "yes",
     .help = "Allow the operation to overwrite the target, if it needs to"},
};

std::shared_ptr<Product> CreateTransferProduct(const ProductSection& section)
{
    const std::shared_ptr<Product> product = section.NewProduct(k_TransferIdentity);
    product->SetQueue(Product::LargeFileTransfer);
    AddRows(*product, k_TransferRows);
    Job::FillEventCommandInfo(*product);
    return product;
}

}

constexpr ModuleLoader FTJInfo = {
    .classes = {{k_TransferIdentity.className, CreateJobOf<FileTransferJob>}},
    .products = {{k_FileTransferType}},
    .createProduct = CreateTransferProduct,
};

}
