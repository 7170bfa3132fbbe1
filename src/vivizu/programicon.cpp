#include "programicon.h"

#include "bell.xpm"

namespace plonix {

wxIcon GetProgramIcon()
{
    return wxIcon(k_BellIcon);
}

}
