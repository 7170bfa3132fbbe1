#pragma once

#include <string_view>

#include <zelk/stream.h>

/// What the captured-output file and the output server share.
namespace plonix {

using namespace zelk;

/// The title, underlined and followed by an empty line.
inline String OutputHeader(const String& title)
{
    return title + k_RN + String('=', title.Length()) + k_RN + k_RN;
}

inline String WithCRLF(std::string_view lines)
{
    return std::move(String(lines).Replace("\n", k_RN));
}

inline void WriteText(Stream::Transport& transport, std::string_view text)
{
    transport.Write(reinterpret_cast<const unsigned char*>(text.data()),
                    static_cast<int>(text.size()));
}

}
