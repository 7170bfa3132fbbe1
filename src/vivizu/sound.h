#pragma once

#include <wx/runlater.h>
#include <zelk/path.h>

namespace plonix {
using namespace zelk;

/// Plays a sound file, or the built-in sound if the path is empty, without waiting for its end. A file
/// that cannot be read or played is silent.
///
/// Reads the file on the calling thread and plays it on the GUI thread, unless `window` has closed.
void PlaySoundFile(const Path& file, const WindowRef& window);

}
