#include "jobs/expansion.h"

#include <tuple>

#include <zelk/exception.h>

#include <plonix/parameter.h>
#include <plonix/secrets.h>

namespace plonix {
namespace {

constexpr int k_MaxExpansionDepth = 200;
constexpr uint64 k_MaxExpansionWork = 32 << 20;

struct ExpansionState {
    int depth = 0;
    uint64 work = 0;
    bool readSecret = false;
};

constinit thread_local ExpansionState t_Expansion;

[[noreturn]] void ThrowExpansionLimit(const char* problem)
{
    Exception::Throw("Job", "FormatStringWithParameters", Err::TooLarge,
                     String("Unable to expand parameters: ") + problem);
}

std::pair<std::string_view, std::string_view> CutAtFirst(std::string_view text, char separator)
{
    const size_t at = text.find(separator);
    if (at == std::string_view::npos)
        return {text, {}};
    return {text.substr(0, at), text.substr(at + 1)};
}

}

Reference::Reference(std::string_view text)
{
    std::tie(head, commands) = CutAtFirst(text, '.');
    std::tie(name, argument) = CutAtFirst(head, ':');
}

Expansion::Expansion()
{
    if (t_Expansion.depth == k_MaxExpansionDepth)
        ThrowExpansionLimit("references are nested too deeply");
    ++t_Expansion.depth;
}

Expansion::~Expansion()
{
    if (--t_Expansion.depth == 0)
        t_Expansion = {};
}

void Expansion::Charge(uint64 bytes)
{
    t_Expansion.work += bytes;
    if (t_Expansion.work > k_MaxExpansionWork)
        ThrowExpansionLimit("the template is too complex");
}

void Expansion::CheckSize(uint64 size)
{
    if (size > k_MaxSize)
        ThrowExpansionLimit("the result is too long");
}

void Expansion::NoteValue(std::string_view name, const Parameter* parameter)
{
    if (parameter ? IsSecret(*parameter) : IsSecret(name))
        t_Expansion.readSecret = true;
}

String Expansion::Loggable(std::string_view text)
{
    return t_Expansion.readSecret && !text.empty() ? k_SecretMask : text;
}

}
