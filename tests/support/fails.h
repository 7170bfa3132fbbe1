#pragma once

#include <gmock/gmock.h>
#include <zelk/exception.h>

namespace test {

/// Matches a function that throws an `E` with this error number and message.
template <class E>
auto Fails(int error, const char* message)
{
    using namespace testing;
    return Throws<E>(AllOf(Property(&zelk::Exception::Error, error),
                           Property(&zelk::Exception::Message, zelk::String(message))));
}

}
