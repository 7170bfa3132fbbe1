#pragma once

#include <cstdio>

#include <plonix/handlerlist.h>

namespace zelk {
class CommandLine;
}

// The parts of the library that react to messages and events by themselves. `startup.cpp` connects
// them, and nothing else does. Each is defined in the named file.
namespace plonix {

using namespace zelk;

// When the library is loaded

void InstallJobHandlers(); // jobs/parameterhandlers.cpp
void InstallProcessJobHandlers(); // process/processerrors.cpp
void InstallSequenceJobHandlers(); // modules/processsequencejob.cpp
void ConnectEngineHandlers(Receiver& library); // model/enginehandlers.cpp
void ConnectProductMessages(Receiver& library); // messages/productslots.cpp
void ConnectModules(Receiver& library); // modules/loaders.cpp
void ConnectRenderJobs(Receiver& library); // process/rendermasterevents.cpp

// When the application starts

void ConnectProducts(Receiver& library); // jobs/productstartup.cpp
void ConnectDefaultEngine(Receiver& library); // messages/engineslots.cpp
void ConnectFailures(Receiver& library); // messages/failureslots.cpp
void ConnectFileServer(Receiver& library); // app/fileserver.cpp
void StartLogSharing(Receiver& library); // process/logsharer.cpp
void StopLogSharing();
void PrepareMessenger(const CommandLine& commandLine); // messenger/messengerstartup.cpp
void StopMessengers();

// The sections of the statistics report

void ReportMessages(FILE* out); // messages/messagefactory.cpp
void ReportProducts(FILE* out); // jobs/productstartup.cpp
void ReportJobs(FILE* out); // jobs/job.cpp
void ReportHistories(FILE* out); // jobs/historyreporter.cpp
void ReportMessengers(FILE* out); // messenger/messengerstartup.cpp

}
