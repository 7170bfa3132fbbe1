#pragma once

#include <zelk/string.h>

namespace plonix {
using namespace zelk;

class Parameter;

/// The parts of the text between "$(" and ")": `name[:argument][.commands]`.
struct Reference {
    explicit Reference(std::string_view text);

    std::string_view head; ///< The name with its argument.
    std::string_view name;
    std::string_view argument;
    std::string_view commands;
};

/// Marks one level of a template's expansion and enforces the limits on the whole of it.
///
/// Templates are untrusted and can grow exponentially. The state is per thread, because get
/// handlers and name commands start nested expansions through the public members of Job. The
/// outermost object resets it. Exceeding a limit throws an Exception.
class Expansion {
public:
    static constexpr size_t k_MaxSize = 4 << 20;

    Expansion();
    ~Expansion();
    Expansion(const Expansion&) = delete;
    Expansion& operator=(const Expansion&) = delete;

    // The static members need an Expansion on the calling thread.

    /// Accounts for work that costs about as much as scanning `bytes` bytes.
    static void Charge(uint64 bytes);
    static void CheckSize(uint64 size);

    /// Notes that a value was read. `parameter` may be null.
    static void NoteValue(std::string_view name, const Parameter* parameter);
    /// Returns `text` for a log line, or the mask once a secret was read: from then on any string
    /// may contain it.
    static String Loggable(std::string_view text);
};

}
