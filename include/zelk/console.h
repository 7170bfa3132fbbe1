#pragma once

#include <zelk/filestream.h>

namespace zelk {

/// The standard streams of the process. Output is unbuffered. Put and PutLine convert CR LF to LF;
/// Write leaves bytes unchanged.
///
/// Not thread-safe: threads that print concurrently must share a lock.
extern InFile& stdIn;
extern OutFile& stdOut;
extern OutFile& stdErr;

/// Returns true if standard output is a pipe that has lost its reader. Does not block.
bool IsOutputPipeClosed();

}
