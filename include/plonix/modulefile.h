#pragma once

#include <memory>

#include <zelk/string.h>

namespace zelk {
class IniFile;
}

// Parameters and commands that a module's ini file defines, one section each. These functions
// change the file's current section, and ignore a section that is missing or incomplete.
namespace plonix {

using namespace zelk;

class Command;
class MutableParameterInfo;
class Product;

/// Appends a parameter to the product. Throws if sub-parameters nest too deeply or are too many.
void SLoadParameter(const String& section, IniFile& file, Product& product);
/// Appends a sub-parameter to `parent`.
void SLoadParameter(const String& section, IniFile& file, MutableParameterInfo parent);

/// Appends a command to the product and returns it; null if the section defines none.
std::shared_ptr<Command> SLoadCommand(const String& section, IniFile& file, Product& product);

}
