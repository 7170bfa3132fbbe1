#include <plonix/fileserver.h>

#include <plonix/appqueries.h>
#include <plonix/filemessages.h>
#include <plonix/filerequest.h>
#include <plonix/messenger.h>
#include <zelk/application.h>
#include <zelk/log.h>

#include "app/filesender.h"
#include "app/sharetable.h"
#include "base/startup.h"

namespace plonix {
namespace {

ShareTable& TheShares()
{
    static ShareTable& shares = *new ShareTable;
    return shares;
}

/// Returns an empty path unless the request names a shared file.
Path RequestedFile(const FileRequestMsg& request)
{
    const Path path = TheShares().PathOf(request.m_ShareID);
    return path.Empty() && TheShares().IDOf(request.m_Path) ? request.m_Path : path;
}

void ServeFileRequest(const std::shared_ptr<FileRequestMsg>& request)
{
    _CallEntry here;

    if (!TheShares().IsReleased())
        FileSender::Send(RequestedFile(*request), *request);
}

std::shared_ptr<FileRequest> SendFileRequest(const UID& owner, const UID& shareID, const Path& path,
                                             bool follow)
{
    _CallEntry here;

    const auto message = FileRequestMsg::Create();
    message->m_Owner = owner;
    message->m_ShareID = shareID;
    message->m_Path = path;
    message->m_Follow = follow;

    const std::shared_ptr<FileRequest> request = FileRequest::Listen(*message);
    try {
        Messenger::Send(message);
    } catch (const Exception&) {
        request->Signal(0);
        throw;
    }
    return request;
}

}

UID FileServer::Share(const Path& path)
{
    _CallEntry here;

    if (TheShares().IsReleased() || !File::Exists(path))
        return UID::Null;
    if (!LibStatic::IsLibStarted())
        Exception::Throw("_FileServer", "Share", Err::WrongState,
                         "Cannot share files until the library has completed startup");
    return TheShares().Add(path);
}

void FileServer::SaveShares()
{
    TheShares().Flush();
}

void FileServer::Unshare(const UID& id)
{
    TheShares().Remove(id);
}

void FileServer::Unshare(const Path& path)
{
    Unshare(TheShares().IDOf(path));
}

Path FileServer::GetPath(const UID& id)
{
    return TheShares().PathOf(id);
}

std::shared_ptr<FileRequest> FileServer::Request(const UID& owner, const UID& shareID, bool follow)
{
    return SendFileRequest(owner, shareID, Path(), follow);
}

std::shared_ptr<FileRequest> FileServer::Request(const UID& owner, const Path& path, bool follow)
{
    // UID accepts any string that merely starts with an ID, such as "<job ID>.log".
    if (UID id; id.FromString(path) && id.ToString().CompareNoCase(path) == 0)
        return Request(owner, id, follow);
    return SendFileRequest(owner, UID::Null, path, follow);
}

void FileRequestMsg::HandleRequest(const std::shared_ptr<FileRequestMsg>& request)
{
    LogDebug("Handling Request: " + request->DisplayAsString());
    ServeFileRequest(request);
}

struct FileServer::SharedFiles::Shares {
    ~Shares()
    {
        if (!LibStatic::IsLibStarted()) {
            LogDebug("Not releasing shared files after shutdown");
            return;
        }
        for (const UID& id : ids.Copy())
            Unshare(id);
    }

    Guarded<vector<UID>> ids;
};

FileServer::SharedFiles::SharedFiles() : m_Shares(std::make_shared<Shares>()) {}

UID FileServer::SharedFiles::Share(const Path& path)
{
    const UID id = FileServer::Share(path);
    m_Shares->ids.Lock()->push_back(id);
    return id;
}

/// Serves the shared files until the end of the application's main loop.
void ConnectFileServer(Receiver& library)
{
    // The master routes requests first, and passes its own to HandleRequest.
    if (!AppQueries::Current().IsTheMaster())
        FileRequestMsg::s_Signal.Connect(&library, ServeFileRequest);
    Application::GetApplication()->RunFinished.Connect(&library, [](Receiver*) {
        LogDebug("Shutting down FileServer and releasing memory");
        TheShares().Release();
    });
    TheShares().Load("FileServer.ini");
}

}
