#include "process/outputhistory.h"

#include <algorithm>

#include "process/outputtext.h"

namespace plonix {

namespace {

constexpr size_t k_MaxHistoryInMemory = 1 << 20;
constexpr size_t k_MaxHistoryRead = 64 << 10;

/// The file has no name, so it disappears even if the program is killed.
std::unique_ptr<File> CreateHistoryFile()
{
    const Path name = File::CreateTempFile(Path(), "Output")->Filename();
    auto file = std::make_unique<File>();
    file->SetFilename(name, File::k_Read | File::k_Write | File::k_Append, /*open=*/true);
    File::Delete(name);
    return file;
}

std::string ReadHistoryFile(File& file, uint64 position, size_t count)
{
    std::string bytes(count, '\0');
    file.Seek(static_cast<int64>(position), Stream::FromBegin);
    bytes.resize(
        file.Read(reinterpret_cast<unsigned char*>(bytes.data()), static_cast<int>(count)));
    return bytes;
}

}

void OutputHistory::Append(std::string_view lines)
{
    const auto count = std::ranges::count(lines, '\n');
    m_State.With([&](State& state) {
        if (state.recent.size() >= k_MaxHistoryInMemory) {
            if (!state.file)
                state.file = CreateHistoryFile();
            WriteText(*state.file, state.recent);
            state.recent.clear();
        }
        state.recent += lines;
        state.size.bytes += lines.size();
        state.size.lines += count;
    });
    m_Changed.notify_all();
}

void OutputHistory::Close()
{
    m_State.Lock()->closed = true;
    m_Changed.notify_all();
}

std::string OutputHistory::Read(uint64 position)
{
    auto state = m_State.Lock();
    state.Wait(m_Changed, [&] { return position < state->size.bytes || state->closed; });

    const uint64 inFile = state->size.bytes - state->recent.size();
    if (position >= inFile)
        return state->recent.substr(position - inFile, k_MaxHistoryRead);
    return ReadHistoryFile(*state->file, position,
                           std::min<uint64>(inFile - position, k_MaxHistoryRead));
}

}
