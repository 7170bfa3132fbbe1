#include "base/host.h"

#include <plonix/clientmessages.h>
#include <zelk/application.h>

namespace plonix {

String NameOf(const Client& client, const char* otherwise)
{
    return client ? client->Name() : String(otherwise);
}

Time ProgramStartTime()
{
    const Application* application = Application::GetApplication();
    return application ? application->StartTime() : Time();
}

}
