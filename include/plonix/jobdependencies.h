#pragma once

#include <memory>

#include <zelk/uid.h>

namespace plonix {

using namespace zelk;

class Job;

/// Prepares copies of jobs that are submitted together: gives each a new ID, lets them wait for each
/// other instead of the originals, and sorts them.
void PrepareCopies(list<std::shared_ptr<Job>>& copies);

/// Throws if the job waits for something that is no ID. The master would ignore that and not wait.
void CheckDependencies(const Job& job);

/// Puts each job behind those that it waits for, because the master does not wait for a job that it
/// does not know. Keeps the order otherwise, and where jobs wait for each other in a circle.
void SortByDependencies(list<std::shared_ptr<Job>>& jobs);

}
