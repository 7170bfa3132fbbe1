#pragma once

#include <gtest/gtest.h>
#include <zelk/commandstring.h>
#include <zelk/process.h>

#include "farm/fixture/farmprogram.h"

/// Real keys and clicks for the windows of other programs.
namespace test {

using namespace zelk;

/// Runs xdotool. Returns nothing if it fails, for example because it has found no window.
inline std::optional<std::string> TryDesktop(const vector<String>& commands)
{
    vector<String> command = {"xdotool"};
    command.insert(command.end(), commands.begin(), commands.end());
    Process process(Process::k_OutputPipe);
    process.Start(command);
    std::string output;
    for (unsigned char byte; process.OutputPipe()->Read(&byte, 1) == 1;)
        output += static_cast<char>(byte);
    process.WaitFor();
    return process.Result() == 0 ? std::optional(output) : std::nullopt;
}

/// Sends real input. Keys go to the active window unless the commands select another one.
inline void UseDesktop(const vector<String>& commands)
{
    EXPECT_TRUE(TryDesktop(commands)) << JoinCommand(commands).c_str();
}

inline void Press(const String& keys)
{
    UseDesktop({"key", keys});
}

/// Clicks a point of the active window.
inline void Click(int x, int y, int button = 1)
{
    // While the focus moves from one window to another, none is active.
    EXPECT_TRUE(WaitFor([&] {
        return TryDesktop({"getactivewindow", "mousemove", "--window", "%1", std::to_string(x),
                           std::to_string(y), "click", std::to_string(button)})
            .has_value();
    })) << "There is no window to click";
}

/// Replaces the text of the field that has the focus.
inline void TypeOver(const String& text)
{
    Press("ctrl+a");
    UseDesktop({"type", text});
}

/// Returns true if a window's title begins with this text.
inline bool IsWindowOpen(const String& title)
{
    return TryDesktop({"search", "--onlyvisible", "--name", "^" + title}).has_value();
}

inline bool IsWindowActive(const String& title)
{
    return TryDesktop({"getactivewindow", "getwindowname"}).value_or("").starts_with(title.c_str());
}

/// Waits for a window whose title begins with this text, and gives it the focus.
inline void ActivateWindow(const String& title)
{
    EXPECT_TRUE(WaitFor([&] {
        if (IsWindowActive(title))
            return true;
        TryDesktop({"search", "--onlyvisible", "--name", "^" + title, "windowactivate"});
        return false;
    })) << "There is no window "
        << title.c_str();
}

}
