#include <algorithm>
#include <cmath>

#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/tokenizer.h>

#include <plonix/job.h>
#include <plonix/parameter.h>

#include "jobs/expansion.h"
#include "jobs/namecommands.h"

namespace plonix {
namespace {

/// With a job, an argument is a reference if the job knows the name, and otherwise a template.
String ExpandArgument(const Job* job, const String& argument)
{
    if (!job)
        return argument;

    const Path text = Path(argument).Dequote();
    bool found = false;
    String result = job->GetParameterOrOption(text, /*expand=*/true, /*optionIfEmpty=*/true, found);
    if (!found)
        result = job->FormatStringWithParameters(text);

    if (WouldLog(LogLevel::Debug)) {
        LogDebug("Command expanded '" + Expansion::Loggable(argument)
                 + "' to: " + Expansion::Loggable(result));
    }
    return result;
}

String RightOperand(const NameCommandCall& call)
{
    const String value = ExpandArgument(call.job, call.argument);
    return value.Empty() ? call.argument : value;
}

String FormatResult(double number)
{
    return SFormat("%g", number);
}

template <class Operation>
String Calculate(const NameCommandCall& call, Operation operation)
{
    return FormatResult(operation(call.value.Float64(), RightOperand(call).Float64()));
}

// A division without a quotient leaves the value unchanged.

String DivideReal(const NameCommandCall& call)
{
    const double divisor = RightOperand(call).Float64();
    if (divisor == 0)
        return call.value;
    return FormatResult(call.value.Float64() / divisor);
}

String DivideWhole(const NameCommandCall& call)
{
    const int64 dividend = call.value.Int64();
    const int64 divisor = RightOperand(call).Int64();
    if (divisor == 0 || (divisor == -1 && dividend == std::numeric_limits<int64>::min()))
        return call.value;
    return FormatResult(static_cast<double>(dividend / divisor));
}

int PadWidth(const NameCommandCall& call)
{
    constexpr int widest = 1024;
    return std::clamp(call.ArgumentOr("4").Int(), -widest, widest);
}

/// Compares by the parameter's kind. The argument is never expanded.
std::partial_ordering CompareToArgument(const NameCommandCall& call)
{
    switch (call.parameter ? call.parameter->GetType() : Parameter::Text) {
    case Parameter::Int: return call.value.Int64() <=> call.argument.Int64();
    case Parameter::Uint:
    case Parameter::Time: return call.value.Uint64() <=> call.argument.Uint64();
    case Parameter::Float: return call.value.Float64() <=> call.argument.Float64();
    default: return call.value.CompareNoCase(call.argument) <=> 0;
    }
}

template <bool (*holds)(std::partial_ordering)>
String TestRelation(const NameCommandCall& call)
{
    return TestResult(holds(CompareToArgument(call)));
}

/// The argument is "ifTrue|ifFalse".
String ChooseAlternative(const NameCommandCall& call)
{
    const StringTokenizer alternatives(call.argument, '|');
    const size_t chosen = call.value.Bool() ? 0 : 1;
    if (chosen >= alternatives.Count())
        return {};
    return ExpandArgument(call.job, alternatives.GetChunk(chosen));
}

constexpr NameCommand k_ArithmeticCommands[] = {
    {"+", [](auto& c) { return Calculate(c, std::plus()); }},
    {"-", [](auto& c) { return Calculate(c, std::minus()); }},
    {"*", [](auto& c) { return Calculate(c, std::multiplies()); }},
    {"%", [](auto& c) { return Calculate(c, [](double a, double b) { return std::fmod(a, b); }); }},
    {"^", [](auto& c) { return Calculate(c, [](double a, double b) { return std::pow(a, b); }); }},
    {"/", DivideReal},
    {"i/", DivideWhole},
    {"/i", DivideWhole},

    {"Trunc", [](auto& c) -> String { return std::to_string(c.value.Int64()); }},
    {"Ceil", [](auto& c) { return FormatResult(std::ceil(c.value.Float64())); }},
    {"Floor", [](auto& c) { return FormatResult(std::floor(c.value.Float64())); }},
    {"Abs", [](auto& c) { return FormatResult(std::abs(c.value.Float64())); }},
    {"Pad", [](auto& c) { return SFormat("%0*d", PadWidth(c), c.value.Int()); }},
    {"PadUnsigned", [](auto& c) { return SFormat("%0*u", PadWidth(c), c.value.Uint()); }},
    {"Hex", [](auto& c) { return SFormat("%x", c.value.Uint()); }},

    {"=", TestRelation<std::is_eq>},
    {"!=", TestRelation<std::is_neq>},
    {"<>", TestRelation<std::is_neq>},
    {"><", TestRelation<std::is_neq>},
    {"<", TestRelation<std::is_lt>},
    {">", TestRelation<std::is_gt>},
    {"<=", TestRelation<std::is_lteq>},
    {"=<", TestRelation<std::is_lteq>},
    {">=", TestRelation<std::is_gteq>},
    {"=>", TestRelation<std::is_gteq>},
    {"?", ChooseAlternative},
};

}

std::span<const NameCommand> ArithmeticNameCommands()
{
    return k_ArithmeticCommands;
}

}
