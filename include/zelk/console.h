#pragma once

#include <zelk/filestream.h>

namespace zelk {

/// The standard streams of the process. Output is unbuffered. Put and PutLine convert CR LF to LF;
/// Write leaves bytes unchanged. `stdErr` ignores write errors.
///
/// Not thread-safe: threads that print concurrently must share a lock.
extern InFile& stdIn;
extern OutFile& stdOut;
extern OutFile& stdErr;

/// Prints to standard output, and ignores a write error. For programs that do not need their console.
void TryPrint(const String& text);

/// Returns true if standard output is a pipe or socket that has lost its reader. Does not block.
bool IsOutputPipeClosed();

}
