#pragma once

#include <zelk/string.h>

namespace zelk {

/// What the system's user database says of the user that this program runs as. The texts are empty
/// when it doesn't know that user, as in many a container.
struct UserAccount {
    String name;
    String homeFolder;
};

UserAccount FindUserAccount();

}
