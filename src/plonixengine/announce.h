#pragma once

namespace plonix {

class EngineRecord;
class MasterLink;
class WorkThreads;

/// Introduces this engine and its work to a master that has just been connected, repeats the
/// unacknowledged results, subscribes to the changes that a worker needs, and asks about the jobs that
/// have local copies.
void AnnounceEngine(MasterLink& master, EngineRecord& engine, WorkThreads& threads);

}
