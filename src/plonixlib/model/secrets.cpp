#include <plonix/secrets.h>

#include <algorithm>

#include <plonix/plonixobject.h>
#include <plonix/product.h>
#include <plonix/productmanager.h>

namespace plonix {

bool IsSecret(const Parameter& parameter)
{
    // The value of a group includes those of its sub-parameters.
    return parameter.GetType() == Parameter::Password || IsSecret(parameter.GetName())
        || std::ranges::any_of(parameter.GetSubParams(),
                               [](const Parameter& subParam) { return IsSecret(subParam); });
}

bool IsSecret(std::string_view name, const Product* product)
{
    const Parameter* parameter = product ? product->FindParam(name) : nullptr;
    return parameter ? IsSecret(*parameter) : EqualNoCase(name, "Password");
}

bool IsSecretInAnyProduct(const String& name)
{
    const auto isSecretIn = [&](const UID& type) {
        return IsSecret(name, ProductManager::GetProduct(type).get());
    };
    return IsSecret(name) || std::ranges::any_of(ProductManager::ListUsableProducts(), isSecretIn);
}

String MaskSecret(std::string_view name, const String& value, const Product* product)
{
    return IsSecret(name, product) && !value.Empty() ? k_SecretMask : value;
}

OptionMap MaskSecrets(OptionMap values, const Product* product)
{
    for (auto& [name, value] : values)
        value = MaskSecret(name, value, product);
    return values;
}

PlonixObject MaskSecrets(const PlonixObject& object, const Product* product)
{
    PlonixObject::Snapshot state = object.GetSnapshot();
    state.values = Values(MaskSecrets(state.values.ToMap(), product));
    return PlonixObject(std::move(state));
}

}
