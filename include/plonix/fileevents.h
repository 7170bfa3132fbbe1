#pragma once

#include <plonix/event.h>
#include <zelk/path.h>

/// Events about files that this program has requested from another. They are triggered on the
/// receiving thread.
namespace plonix {

class FileRequest;

/// Triggered once at the end of every request, successful or not.
struct FileReceivedEvt : EventType<FileReceivedEvt, "f9607a22-7914-4d09-b0cb-c546a63c2f90"> {
    UID clientID; ///< The owner of the file.
    UID shareID;
    Path requested;
    FileRequest* request = nullptr;
    Path localFile;
    uint64 received = 0; ///< In bytes.
    Path remotePath;
    uint64 expectedSize = 0;
    int status = 0; ///< The error number; 0 on success.
    String statusText;
    int osError = 0;
    String detail;
};

/// The local file is open, and no data has been read yet.
struct FileReceivingEvt
    : EventType<FileReceivingEvt, "aece246e-ecaa-4574-af36-1f322fd07d1f", FileReceivedEvt> {};

}
