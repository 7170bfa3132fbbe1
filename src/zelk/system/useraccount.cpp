#include "system/useraccount.h"

#include <pwd.h>
#include <unistd.h>

#include <cerrno>

namespace zelk {

UserAccount FindUserAccount()
{
    passwd entry;
    passwd* found = nullptr;
    vector<char> texts(1024);
    while (getpwuid_r(geteuid(), &entry, texts.data(), texts.size(), &found) == ERANGE)
        texts.resize(texts.size() * 2);
    return found ? UserAccount{found->pw_name, found->pw_dir} : UserAccount();
}

}
