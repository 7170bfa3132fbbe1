#pragma once

namespace plonix {

class Job;

/// Rewrites every path among a received job's parameters into this machine's form.
void TranslateJobPaths(Job& job);

}
