#pragma once

#include <functional>

#include <zelk/thread.h>

namespace plonix {

using namespace zelk;

/// Runs `body` once on a new named thread. The thread keeps its object alive, so the caller may
/// drop the result. Throws if the thread cannot be created.
std::shared_ptr<Thread> StartFunctionThread(const String& name, std::function<void()> body);

}
