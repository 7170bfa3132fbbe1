#pragma once

#include <zelk/filestream.h>

namespace zelk {

/// The process's standard streams. Output isn't buffered, and text put to it ends its lines as this
/// machine's terminals and scripts expect; Write passes bytes through.
extern InFile& stdIn;
extern OutFile& stdOut;
extern OutFile& stdErr;

}
