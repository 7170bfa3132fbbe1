#include "switches.h"

#include <zelk/console.h>
#include <zelk/log.h>

namespace plonix {

bool SwitchArguments::Expect(size_t count) const
{
    return Remaining() >= count
        || RefuseSwitch("Not enough parameters for commandline switch " + String(m_Name));
}

String SwitchArguments::Take()
{
    String word = Peek();
    m_Words = m_Words.subspan(1);
    return word;
}

bool RefuseSwitch(const String& error)
{
    LogError(error);
    stdErr.PutLine(error);
    return false;
}

}
