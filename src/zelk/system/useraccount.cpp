#include "system/useraccount.h"

#include <pwd.h>
#include <unistd.h>

#include <cerrno>

namespace zelk {

UserAccount FindUserAccount()
{
    passwd entry;
    passwd* found = nullptr;
    vector<char> buffer(1024);
    while (getpwuid_r(geteuid(), &entry, buffer.data(), buffer.size(), &found) == ERANGE)
        buffer.resize(buffer.size() * 2);
    return found ? UserAccount{found->pw_name, found->pw_dir} : UserAccount();
}

}
