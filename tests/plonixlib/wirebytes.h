#pragma once

#include <functional>
#include <string>

#include <plonix/frame.h>
#include <zelk/application.h>

#include "support/bytes.h"

/// Spells out the bytes of messages, independently of the code under test.
namespace test::wire {

using namespace plonix;
using Bytes = std::string;

inline Bytes LittleEndian(uint64 value, int size)
{
    Bytes bytes;
    for (int i = 0; i < size; i++)
        bytes += static_cast<char>(value >> 8 * i);
    return bytes;
}

inline Bytes I8(int value)
{
    return LittleEndian(value, 1);
}

inline Bytes I32(int64 value)
{
    return LittleEndian(value, 4);
}

inline Bytes I64(int64 value)
{
    return LittleEndian(value, 8);
}

inline Bytes Str(const std::string& text)
{
    return I32(text.size()) + text;
}

inline Bytes Id(const UID& id)
{
    return {reinterpret_cast<const char*>(id.BinaryData()), 16};
}

inline Bytes Block(int revision, int flags, const Bytes& content)
{
    return I8(revision) + I8(flags) + LittleEndian(content.size(), 2) + content;
}

inline constexpr UID k_A("0a000000-0000-0000-0000-0000000000a0");
inline constexpr UID k_B("0b000000-0000-0000-0000-0000000000b0");
inline constexpr UID k_C("fc000000-0000-0000-0000-0000000000c0");
inline constexpr Time k_Now(2026, 5, 4, 12, 0, 0, 0);
inline constexpr int64 k_NowMs = k_Now.TotalMilliseconds();
inline constexpr size_t k_HeaderSize = 80;

/// A frame up to its version word.
inline Bytes FrameStart(const UID& type, int64 clock = k_NowMs)
{
    return I64(clock) + Block(0, 0, Id(UID::Null) + Id(type) + Id(UID::Null) + Id(UID::Null));
}

inline Bytes FrameOf(Message& message)
{
    Bytes frame(FrameSize(message), '\0');
    WriteFrame(message, frame.data(), k_Now);
    return frame;
}

inline Bytes BodyOf(Message& message)
{
    return FrameOf(message).substr(k_HeaderSize);
}

inline std::shared_ptr<Message> ReadFrame(const Bytes& frame)
{
    return ReadFrameBody(ReadFrameHeader(frame, k_Now), frame);
}

/// Reads a body from a sender whose clock is `clockAhead` milliseconds ahead of ours.
template <class T>
std::shared_ptr<T> Receive(const Bytes& body, unsigned version = k_PlonixVersion,
                           int64 clockAhead = 0)
{
    return T::From(ReadFrame(FrameStart(T::TYPE(), k_NowMs + clockAhead) + I32(version) + body));
}

/// Returns "error number: message" of the exception that `action` throws.
inline std::string ErrorOf(const std::function<void()>& action)
{
    try {
        action();
    } catch (const Exception& e) {
        return String().AppendHex(e.Error()) + ": " + e.Message();
    }
    return "no exception";
}

}
