#pragma once

#include "base/host.h"

// Answers to one client. None of them goes to the master itself, whose handlers would take it for a
// new request, so they may be sent under a lock.
namespace plonix {

class LockedJob;
struct Farm;

void Answer(Farm& farm, const Client& client, const std::shared_ptr<Message>& message);

/// Tells the client to drop a job that the master does not hold.
void AnswerJobIsGone(Farm& farm, const UID& job, const Client& client);

/// Sends the job with its progress, but without its work or history.
void SendJobTo(Farm& farm, const LockedJob& job, const Client& client);

/// What accompanies a job or an engine.
struct Details {
    bool options = false; // engines only
    bool work = false;
    bool history = false;
};

/// Both queue the object's current state under its lock. Mirrors get jobs in the forms for masters.
void SendJobTo(Farm& farm, const UID& job, const Client& client, Details details = {});
void SendEngineTo(Farm& farm, const UID& engine, const Client& client, Details details = {});

}
