#include "userlimitlist.h"

#include <utility>

#include <plonix/masteroptions.h>
#include <zelk/format.h>

namespace plonix {

String EditUserLimits(const String& list, const UserLimitRequest& request)
{
    if (request.action == UserLimitRequest::RemoveAll)
        return {};

    String newEntry;
    if (request.action == UserLimitRequest::Set)
        newEntry = request.user + SFormat("=%d;", request.limit);

    String edited;
    for (const auto& [user, limit] : ParseUserLimits(list)) {
        edited +=
            user == request.user ? std::exchange(newEntry, {}) : user + SFormat("=%d;", limit);
    }
    return edited + newEntry;
}

String FormatUserLimits(const String& list)
{
    String text = "\n";
    for (const auto& [user, limit] : ParseUserLimits(list))
        text += "User: '" + user + SFormat("' with a worker limit of '%d'\n", limit);
    return text + "\n";
}

}
