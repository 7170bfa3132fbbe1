#include "plonixmaster.h"

namespace plonix {

PlonixMaster g_Master;

}
