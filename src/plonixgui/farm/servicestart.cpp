#include "farm/servicestart.h"

#include <zelk/inifile.h>

namespace plonix {
namespace {

constexpr const char* o_Configuration = "Configuration";

struct Keys {
    explicit Keys(const String& program) : start("Start" + program), old("OldStart" + program) {}

    const String start;
    const String old;
};

}

void LeaveStartToService(IniFile& options, const String& program)
{
    const Keys keys(program);
    // After a second installation, the old value is still that of before the first.
    if (!options.HasKey(o_Configuration, keys.old))
        options.SetValue(o_Configuration, keys.old,
                         options.GetValue(o_Configuration, keys.start, 1));
    options.SetValue(o_Configuration, keys.start, 0);
}

void TakeStartFromService(IniFile& options, const String& program, bool machineFile)
{
    const Keys keys(program);
    const String old = options.GetValue(o_Configuration, keys.old, String());
    options.ClearKey(o_Configuration, keys.old);
    if (!old.Empty())
        options.SetValue(o_Configuration, keys.start, old);
    else if (machineFile)
        options.ClearKey(o_Configuration, keys.start);
    else
        options.SetValue(o_Configuration, keys.start, 1);
}

}
