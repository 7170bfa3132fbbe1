#pragma once

#include <zelk/string.h>

namespace zelk {

/// The effective user's entry in the user database. Both strings are empty if there is no entry,
/// which is common in containers.
struct UserAccount {
    String name;
    String homeFolder;
};

UserAccount FindUserAccount();

}
