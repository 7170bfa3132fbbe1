#pragma once

#include <plonix/stringhelpers.h>

namespace plonix {

class Job;
class Parameter;
class PlonixObject;
class Product;

/// What logs, message descriptions and reports show in place of a secret.
inline constexpr const char* k_SecretMask = "**********";

/// Returns true if the parameter or a sub-parameter has the kind `Password` or is named "Password".
bool IsSecret(const Parameter& parameter);
/// Returns true if the value `name` is a secret. Without a product only the name decides.
bool IsSecret(std::string_view name, const Product* product = nullptr);
/// For a value whose job is not at hand.
bool IsSecretInAnyProduct(const String& name);

// These prepare values for display. Never store or send their results.

/// Returns `value`, or the mask if it is a secret.
String MaskSecret(std::string_view name, const String& value, const Product* product = nullptr);
OptionMap MaskSecrets(OptionMap values, const Product* product = nullptr);
/// Returns a plain copy of the IDs and values of `object` with the secrets masked.
PlonixObject MaskSecrets(const PlonixObject& object, const Product* product = nullptr);
/// Returns `text` with the job's values in it, or the mask if one of them is a secret. If the text
/// cannot be expanded, returns the reason.
String ExpandForDisplay(const String& text, const Job& job);

}
