#pragma once

#include <memory>

#include <zelk/string.h>

namespace zelk {
class Process;
}

namespace plonix {
using namespace zelk;

/// Starts and stops the other Plonix programs on this machine.
///
/// Thread-safe. The functions that take an index throw an Exception if it is not an ID.
class Components {
public:
    /// The numbers appear in messages and never change.
    enum ID : int { k_Master, k_Engine, k_Gui, k_Ramparo, k_Vivizu, k_Vistoral, k_Framewatch };

    Components() = delete;

    /// The name of the program, which is also the name of its file.
    static const char* GetName(int index);
    static bool Hidden(int index);

    /// Starts the program from this program's directory, or returns the process that an earlier
    /// call started if it is still running. Framewatch is always started and is not remembered.
    /// Throws a ProcessException on failure.
    static std::shared_ptr<Process> Start(int index, const String& arguments = String::Null);
    static std::shared_ptr<Process> Start(const String& name, bool hidden, const String& arguments);

    /// Asks the program to exit, whoever started it. Does not wait.
    static void Stop(int index);
    static void Stop(const String& name);

    /// True from Start until Stop, even if the program has exited.
    static bool DidStart(int index);
    static bool DidStart(const String& name);

    /// The control pipe of a program that this one has started. Includes the master's port, so that
    /// several farms can share a machine.
    static String PipeName(const String& name);

    /// The switches that a started program inherits from this one, each preceded by a space.
    static String CommandLineOverrides(const String& name);
};

}
