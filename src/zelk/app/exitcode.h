#pragma once

namespace zelk {

/// Returns an exit code that indicates failure. The kernel keeps only the low eight bits, so they
/// must not be zero.
constexpr int FailureCode(int code)
{
    constexpr int k_PlainFailure = 98;
    return code % 256 == 0 ? k_PlainFailure : code;
}

}
