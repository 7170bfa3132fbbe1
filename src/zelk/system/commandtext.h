#pragma once

#include <zelk/string.h>

namespace zelk {

/// The arguments of a command: blanks separate, double quotes group, and a backslash is special
/// only before a double quote, which is then an ordinary character.
vector<String> SplitCommand(const String& command);

/// Arguments as one text, for people to read.
String JoinCommand(const vector<String>& arguments);

}
