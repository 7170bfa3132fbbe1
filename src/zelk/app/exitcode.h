#pragma once

namespace zelk {

/// The code that says failure: the system keeps only its low eight bits, which must not be 0.
constexpr int FailureCode(int code)
{
    constexpr int k_PlainFailure = 98;
    return code % 256 == 0 ? k_PlainFailure : code;
}

}
