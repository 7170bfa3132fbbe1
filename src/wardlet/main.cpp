#include "wardletapp.h"

namespace {

plonix::WardletApp s_Wardlet;

}
