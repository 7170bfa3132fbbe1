#include "engineapp.h"

namespace {

plonix::EngineApp s_EngineApp;

}
