#pragma once

namespace zelk {

class CommandLine;

/// Answers a switch such as "--version", after which the program exits. Returns false if the command
/// line has none.
bool AnswerQuery(const CommandLine& commandLine);

}
