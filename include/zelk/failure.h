#pragma once

#include <concepts>
#include <optional>

#include <zelk/exception.h>

namespace zelk {

/// Runs `step`. Returns the message of the exception that it throws, if any.
[[nodiscard]] std::optional<String> FailureOf(std::invocable auto step)
{
    try {
        step();
        return std::nullopt;
    } catch (...) {
        return Exception::Current([](const Exception* e) -> std::optional<String> {
            return e ? e->Message() : String("unknown exception");
        });
    }
}

}
