#include "plonixengine.h"

namespace {

plonix::PlonixEngine s_Engine;

}
