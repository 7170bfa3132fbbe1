#pragma once

#include <memory>
#include <optional>

#include <plonix/stringhelpers.h>

#include "translations.h"
#include "userlimitlist.h"

namespace plonix {

class Message;

/// New options for one product.
struct ProductOptionChanges {
    /// Returns the options to send, which the master takes as a whole; nothing if none would change.
    std::optional<OptionMap> ApplyTo(const UID& type, OptionMap current) const;

    OptionMap values; ///< A default value removes the option.
    bool keepOthers = true;
};

/// What Wardlet's switches ask for.
struct WardletRequests {
    OptionMap distributionOptions;
    map<UID, ProductOptionChanges> productOptions;
    map<UID, int> limits;
    map<String, bool> restrictions;
    std::optional<UserLimitRequest> userLimit;
    TranslationChanges translations;
    vector<std::shared_ptr<Message>> productMessages;

    bool showInfo = false;
    bool showTranslations = false;
    bool dumpLogs = false;
    bool superExit = false;
    bool reboot = false;
    bool shutdown = false;

    bool productSwitchFailed = false;
};

}
