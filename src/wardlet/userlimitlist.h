#pragma once

#include <zelk/string.h>

/// The master's option "UserLimits", a list such as "alice=4;bob=2;".
namespace plonix {

using namespace zelk;

struct UserLimitRequest {
    enum Action { Set, Remove, RemoveAll, Display };

    Action action;
    String user = {};
    int limit = 0;
};

/// Returns the changed list. A changed entry keeps its place, and a new one goes to the end.
String EditUserLimits(const String& list, const UserLimitRequest& request);

String FormatUserLimits(const String& list);

}
