#include <zelk/uid.h>

#include <pthread.h>
#include <unistd.h>

#include <cstring>

#include <zelk/exception.h>
#include <zelk/instream.h>

namespace zelk {
namespace {

/// Random bytes for the next IDs of one thread. Every message has an ID, so a system call for each
/// would show in a busy master's profile.
struct RandomBytes {
    unsigned char bytes[256]; // the most that getentropy returns
    size_t left;
};

thread_local RandomBytes s_Random;

void RefillRandomBytes()
{
    // A forked child must not repeat its parent's IDs.
    [[maybe_unused]] static const int registered =
        pthread_atfork(nullptr, nullptr, [] { s_Random.left = 0; });

    if (getentropy(s_Random.bytes, sizeof s_Random.bytes) != 0)
        Exception::Throw("UID", "Generate", Err::CallFailed, "No random numbers to be had",
                         k_LastOSError);
    s_Random.left = sizeof s_Random.bytes;
}

}

UID::UID(const String& text, bool throwOnError) : UID(text.c_str(), throwOnError) {}

UID& UID::operator=(const String& text)
{
    FromString(text);
    return *this;
}

bool UID::FromStream(InStream& in)
{
    std::array<unsigned char, 16> bytes;
    const bool whole = in.Read(bytes.data(), bytes.size()) == static_cast<int>(bytes.size());
    m_Bytes = whole ? bytes : Null.m_Bytes;
    return whole;
}

String UID::ToString() const
{
    constexpr const char* k_Digits = "0123456789abcdef";
    char text[36];
    char* out = text;
    for (size_t i = 0; i < m_Bytes.size(); i++) {
        if (i == 4 || i == 6 || i == 8 || i == 10)
            *out++ = '-';
        *out++ = k_Digits[m_Bytes[i] >> 4];
        *out++ = k_Digits[m_Bytes[i] & 15];
    }
    return String(text, sizeof text);
}

int UID::Compare(const UID& other) const
{
    return std::memcmp(BinaryData(), other.BinaryData(), m_Bytes.size());
}

void UID::Generate()
{
    if (s_Random.left < m_Bytes.size())
        RefillRandomBytes();
    s_Random.left -= m_Bytes.size();
    std::memcpy(m_Bytes.data(), s_Random.bytes + s_Random.left, m_Bytes.size());

    // Set the version and variant bits of a random UUID (RFC 4122).
    m_Bytes[6] = (m_Bytes[6] & 0x0F) | 0x40;
    m_Bytes[8] = (m_Bytes[8] & 0x3F) | 0x80;
}

void UID::ThrowBadText(const char* text)
{
    Exception::Throw("UID", "String Creator", Err::BadArgument,
                     String("Unable to extract valid UID from ") + text);
}

}
