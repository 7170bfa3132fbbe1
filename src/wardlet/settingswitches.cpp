// The switches that change one of the master's settings.

#include <plonix/distributionoptions.h>
#include <plonix/distributornames.h>
#include <plonix/jobfactory.h>
#include <plonix/jobnames.h>
#include <plonix/product.h>
#include <plonix/secrets.h>
#include <zelk/console.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "switches.h"

namespace plonix {
namespace {

bool SetRestriction(SwitchArguments& arguments, WardletRequests& requests, bool add)
{
    if (!arguments.Expect(1))
        return false;
    const String name = arguments.Take();
    if (name.Empty())
        return RefuseSwitch(SFormat("Cannot %s empty restriction name", add ? "add" : "remove"));

    requests.restrictions[name] = add;
    LogSystem((add ? "Adding restriction: " : "Removing restriction: ") + name);
    return true;
}

/// Reports an error that also sets the exit code.
bool RefuseAndFail(WardletRequests& requests, const String& error)
{
    requests.failed = true;
    return RefuseSwitch(error);
}

/// Returns false after reporting why. `action` is "set" or "remove".
bool IsUserName(const String& user, const char* action, WardletRequests& requests)
{
    const String cannot = SFormat("Cannot %s limits for ", action);
    if (user.Empty())
        return RefuseAndFail(requests, cannot + "empty Creator user names");
    if (user.StartsWith("-")) {
        return RefuseAndFail(
            requests, cannot + "'" + user + "', because no Creator user name begins with '-'");
    }
    return true;
}

/// Modules can have options of their own, which no list names.
void WarnUnlessKnown(const Product& product, const String& name)
{
    if (product.FindParam(name) || (name %= p_PriorityBoost) || (name %= p_NextSeed))
        return;
    const String text = "Warning: '" + name + "' is not a known option of " + product.Name();
    LogWarning(text);
    stdErr.PutLine(text);
}

}

bool AddOption(SwitchArguments& arguments, WardletRequests& requests)
{
    if (!arguments.Expect(2))
        return false;
    const String name = arguments.Take();
    const String value = arguments.Take();
    if (name.Empty())
        return RefuseSwitch("Empty option names are not allowed for commandline switch -Option");
    if (const String reason = WhyOptionIsRefused(name, value); !reason.Empty())
        return RefuseSwitch(reason);

    requests.distributionOptions[name] = value;
    LogSystem("Setting Distribution option '" + name + "' to '" + MaskSecret(name, value) + "'");
    return true;
}

bool AddTypeOption(SwitchArguments& arguments, WardletRequests& requests)
{
    if (!arguments.Expect(3))
        return false;
    const String typeName = arguments.Take();
    const String name = arguments.Take();
    String value = arguments.Take();

    UID type;
    if (!JobFactory::FindType(typeName, type))
        return RefuseSwitch("Could not determine Product type from " + typeName
                            + " for -TypeOption");
    const auto product = JobFactory::GetProduct(type);
    if (!product) {
        return RefuseSwitch("Could not get Type Information for -TypeOption for type: "
                            + type.ToString());
    }
    if (name.Empty())
        return RefuseSwitch(
            "Empty option names are not allowed for commandline switch -TypeOption");
    WarnUnlessKnown(*product, name);
    if (const Parameter* const parameter = product->FindParam(name))
        value = parameter->FromDisplay(value);

    requests.productOptions[type].values[name] = value;
    LogSystem("Setting '" + product->Name() + "' option '" + name + "' to '"
              + MaskSecret(name, value, product.get()) + "'");
    return true;
}

bool AddLimit(SwitchArguments& arguments, WardletRequests& requests)
{
    if (!arguments.Expect(2))
        return false;
    const String typeName = arguments.Take();
    const String word = arguments.Take();
    if (!(word %= "none") && !word.RegexMatch(R"(\s*[-+]?\d.*)"))
        return RefuseAndFail(requests, "-Limit needs a number, and got '" + word + "'");

    UID type;
    if (!JobFactory::FindType(typeName, type))
        return RefuseSwitch("Could not determine Product type from '" + typeName + "' for -Limit");

    const int limit = word.Int();
    requests.limits[type] = limit;
    LogSystem("Setting '" + typeName + SFormat("' Limit %d", limit));
    return true;
}

bool AddRestriction(SwitchArguments& arguments, WardletRequests& requests)
{
    return SetRestriction(arguments, requests, /*add=*/true);
}

bool RemoveRestriction(SwitchArguments& arguments, WardletRequests& requests)
{
    return SetRestriction(arguments, requests, /*add=*/false);
}

bool SetUserLimit(SwitchArguments& arguments, WardletRequests& requests)
{
    if (!arguments.Expect(2))
        return false;
    const String user = arguments.Take().Trim();
    const String limit = arguments.Take();
    if (!limit.RegexMatch(R"(\d+)"))
        return RefuseAndFail(requests, "Cannot set limits without a valid (positive) limit value");
    if (!IsUserName(user, "set", requests))
        return false;
    if (!FitsUserLimits(user)) {
        return RefuseAndFail(
            requests,
            "Cannot set limits for Creator user names that contain ';', '=' or an unmatched '\"'");
    }

    requests.userLimits.push_back({UserLimitRequest::Set, user, limit.Int()});
    LogSystem("Setting user limit for '" + user + "' to: " + limit);
    return true;
}

bool RemoveUserLimit(SwitchArguments& arguments, WardletRequests& requests)
{
    if (arguments.Remaining() == 0) {
        requests.userLimits.push_back({UserLimitRequest::RemoveAll});
        LogSystem("Removing all user Limits");
        return true;
    }

    const String user = arguments.Take().Trim();
    if (!IsUserName(user, "remove", requests))
        return false;

    requests.userLimits.push_back({UserLimitRequest::Remove, user});
    LogSystem("Removing user Limit for: " + user);
    return true;
}

bool GetUserLimits(SwitchArguments&, WardletRequests& requests)
{
    requests.userLimits.push_back({UserLimitRequest::Display});
    LogSystem("Requesting to display user Limit information");
    return true;
}

bool AddPathTranslation(SwitchArguments& arguments, WardletRequests& requests)
{
    constexpr int k_Platforms = 3;

    if (arguments.Remaining() < k_Platforms)
        return RefuseSwitch("Not enough roots supplied to add a path translation");

    Path::Translation& translation = requests.translations.added.emplace_back();
    for (int platform = 0; platform < k_Platforms; platform++)
        translation[platform] = arguments.Take();
    return true;
}

bool RemovePathTranslation(SwitchArguments& arguments, WardletRequests& requests)
{
    if (arguments.Remaining() == 0)
        return RefuseSwitch("No root supplied to remove");

    requests.translations.removedRoots.insert(arguments.Take());
    return true;
}

}
