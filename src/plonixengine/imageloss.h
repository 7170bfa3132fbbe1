#pragma once

#include <plonix/job.h>

namespace plonix {

class Engine;

/// Returns an error if all images of a complete unit will be deleted with the translated copy of its
/// scene, and nothing can save them before. Otherwise returns an empty string.
String DescribeImageLoss(const Job& work, const Engine& engine);

}
