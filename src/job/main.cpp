#include "jobapp.h"

namespace {

plonix::JobApp s_Job;

}
