#include "userlimitlist.h"

#include <utility>

#include <zelk/format.h>
#include <zelk/tokenizer.h>

namespace plonix {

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
