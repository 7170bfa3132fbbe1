#include "userlimitlist.h"

#include <utility>

#include <zelk/format.h>
#include <zelk/tokenizer.h>

namespace plonix {

bool FitsUserLimits(const String& user)
{
    // An open quote would hide the semicolons behind it.
    return !user.ContainsOneOf(";=") && StringTokenizer(user + "=1;next", ';').Count() == 2;
}

String EditUserLimits(const String& list, const UserLimitRequest& request)
{
    if (request.action == UserLimitRequest::RemoveAll)
        return {};

    String newEntry;
    if (request.action == UserLimitRequest::Set)
        newEntry = request.user + SFormat("=%d;", request.limit);

    String edited;
    for (const String& entry : StringTokenizer(list, ';').GetAll())
        edited += entry.LeftFirst("=") == request.user ? std::exchange(newEntry, {}) : entry + ";";
    return edited + newEntry;
}

String FormatUserLimits(const String& list)
{
    String text = "\n";
    for (const String& entry : StringTokenizer(list, ';').GetAll()) {
        text += "User: '" + entry.LeftFirst("=")
            + SFormat("' with a worker limit of '%d'\n", entry.RightFirst("=").Int());
    }
    return text + "\n";
}

}
