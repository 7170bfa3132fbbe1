#pragma once

#include <memory>

#include <plonix/masteroptions.h>

#include "translations.h"
#include "userlimitlist.h"

namespace plonix {

class Message;

/// What Wardlet's switches ask for.
struct WardletRequests {
    OptionMap distributionOptions;
    map<UID, ProductOptionChanges> productOptions;
    map<UID, int> limits;
    map<String, bool> restrictions;
    vector<UserLimitRequest> userLimits; ///< In the order of the switches.
    TranslationChanges translations;
    vector<std::shared_ptr<Message>> productMessages;

    bool showInfo = false;
    bool showTranslations = false;
    bool dumpLogs = false;
    bool superExit = false;
    bool reboot = false;
    bool shutdown = false;

    bool failed = false; ///< Sets the exit code; the requests are sent nevertheless.
};

}
