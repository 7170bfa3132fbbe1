#include <plonix/product.h>
#include <zelk/application.h>
#include <zelk/calltrace.h>
#include <zelk/instream.h>
#include <zelk/outstream.h>

// Every list is a 64-bit count followed by its elements. Counts that are read are untrusted, so
// containers grow element by element until the stream ends and throws.
namespace plonix {
namespace {

constexpr unsigned k_FirstVersionWithAutoDetect = 0x40170005;
constexpr unsigned k_FirstVersionWithQueueNumber = 0x40180083;

void PutListSize(OutStream& out, size_t size)
{
    out.Put(static_cast<uint64>(size));
}

template <class Pairs>
void PutStringPairs(OutStream& out, const Pairs& pairs)
{
    PutListSize(out, pairs.size());
    for (const auto& [first, second] : pairs) {
        out.Put(first);
        out.Put(second);
    }
}

void PutParameter(OutStream& out, const Parameter& parameter)
{
    out.Put(static_cast<unsigned char>(parameter.GetType()));
    out.Put(parameter.GetFlags());
    PutStringPairs(out, parameter.GetAllSettings());
    PutStringPairs(out, parameter.GetChoices());
    if (parameter.GetType() != Parameter::Parameters)
        return;

    PutListSize(out, parameter.GetSubParamCount());
    for (const Parameter& subParam : parameter.GetSubParams())
        PutParameter(out, subParam);
}

void PutCommand(OutStream& out, const Command& command)
{
    out.Put(command.GetName());
    out.Put(command.GetFlags());
    out.Put(command.GetStoredHelp());
    out.Put(command.GetRestrictionName());
    out.Put(command.GetItemizer());
}

template <class T>
T TakeField(InStream& in)
{
    T value{};
    in.Get(value);
    return value;
}

[[noreturn]] void ThrowDamagedProduct(const char* message)
{
    Exception::Throw("Product", "SLoadProduct", Err::ReadFailed, message);
}

vector<std::pair<String, String>> TakeStringPairs(InStream& in)
{
    vector<std::pair<String, String>> pairs;
    for (auto left = TakeField<uint64>(in); left > 0; --left) {
        auto& [first, second] = pairs.emplace_back();
        in.Get(first);
        in.Get(second);
    }
    return pairs;
}

Product::DispatchQueue TakeQueue(InStream& in, unsigned version)
{
    if (version < k_FirstVersionWithQueueNumber)
        return TakeField<UID>(in) ? Product::LargeFileTransfer : Product::GeneralPurpose;
    return static_cast<Product::DispatchQueue>(TakeField<signed char>(in));
}

ParameterList TakeParameters(InStream& in, int depth);

std::shared_ptr<Parameter> TakeParameter(InStream& in, int depth)
{
    if (depth > k_MaxParameterDepth)
        ThrowDamagedProduct("Parameters are nested too deeply - aborting load");
    const auto type = static_cast<Parameter::TYPE>(TakeField<unsigned char>(in));
    if (type > Parameter::LastError)
        ThrowDamagedProduct("Invalid parameter type - aborting load");

    const int flags = TakeField<int>(in);
    const auto settings = TakeStringPairs(in);
    auto choices = TakeStringPairs(in);
    auto subParams =
        type == Parameter::Parameters ? TakeParameters(in, depth + 1) : ParameterList();
    return std::make_shared<Parameter>(type, flags, OptionMap(settings.begin(), settings.end()),
                                       std::move(choices), std::move(subParams));
}

ParameterList TakeParameters(InStream& in, int depth)
{
    ParameterList parameters;
    for (auto left = TakeField<uint64>(in); left > 0; --left)
        parameters.push_back(TakeParameter(in, depth));
    return parameters;
}

void TakeCommand(InStream& in, Command& command)
{
    command.SetName(TakeField<String>(in));
    command.SetFlags(TakeField<int>(in));
    command.SetStoredHelp(TakeField<String>(in));
    command.SetRestrictionName(TakeField<String>(in));
    command.SetItemizer(TakeField<String>(in));
}

Product::AutoDetectStrings TakeAutoDetectRules(InStream& in)
{
    Product::AutoDetectStrings rules;
    for (auto left = TakeField<uint64>(in); left > 0; --left) {
        OptionMap& targets = rules[TakeField<String>(in)];
        targets.clear();
        for (const auto& [name, value] : TakeStringPairs(in))
            targets[name] = value;
    }
    return rules;
}

}

void SSaveProduct(const Product& product, OutStream& out)
{
    out.Put(k_PlonixVersion);
    out.Put(product.GetType());
    out.Put(product.Class());
    out.Put(k_PlonixVersion);
    out.Put(product.Name());
    out.Put(product.StoredShortHelp());
    out.Put(product.StoredLongHelp());
    out.Put(product.DefaultEnabled());
    out.Put(static_cast<signed char>(product.Queue()));

    PutListSize(out, product.GetAliases().size());
    for (const String& alias : product.GetAliases())
        out.Put(alias);

    PutListSize(out, product.GetParamCount());
    for (const Parameter& parameter : product.GetParams())
        PutParameter(out, parameter);

    PutListSize(out, product.GetCommandCount());
    for (size_t i = 0; i < product.GetCommandCount(); ++i)
        PutCommand(out, *product.GetCommand(i));

    PutListSize(out, product.GetAutoDetectStrings().size());
    for (const auto& [trigger, targets] : product.GetAutoDetectStrings()) {
        out.Put(trigger);
        PutStringPairs(out, targets);
    }
}

std::shared_ptr<Product> SLoadProduct(InStream& in)
{
    _CallEntry here;

    const auto version = TakeField<unsigned>(in);
    const auto type = TakeField<UID>(in);
    auto product = std::make_shared<Product>(TakeField<String>(in), type);
    TakeField<unsigned>(in); // the version again
    in.Get(product->m_Name);
    in.Get(product->m_ShortHelp);
    in.Get(product->m_LongHelp);
    in.Get(product->m_DefaultEnabled);
    product->m_Queue = TakeQueue(in, version);

    for (auto left = TakeField<uint64>(in); left > 0; --left)
        product->m_Aliases.insert(TakeField<String>(in));
    product->m_Params = TakeParameters(in, /*depth=*/1);
    for (auto left = TakeField<uint64>(in); left > 0; --left)
        TakeCommand(in, *product->AddCommand());
    if (version >= k_FirstVersionWithAutoDetect)
        product->m_AutoDetect = TakeAutoDetectRules(in);
    return product;
}

}
