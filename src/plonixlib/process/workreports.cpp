#include <plonix/job.h>
#include <plonix/messenger.h>
#include <plonix/workevents.h>
#include <plonix/workmessages.h>
#include <zelk/calltrace.h>
#include <zelk/log.h>

namespace plonix {

bool Job::DoWorkParameterChange(const String& name, const String& value)
{
    _CallEntry here;

    WorkParameterChangedEvt event;
    event.job = shared_from_this();
    event.name = name;
    event.value = value;
    event.Trigger();
    if (!event.allow) {
        LogDebug("... Event Handler denied work parameter change from being sent to master");
        return false;
    }

    const auto message = WorkParameterChangedMsg::Create();
    message->Fill(ID(), event.name, event.value);
    Messenger::Send(message);
    return true;
}

void Job::SetNoteAndLog(const String& text, LogLevel level)
{
    GlobalLog(level, text);
    DoWorkParameterChange(p_Note, text);
}

}
