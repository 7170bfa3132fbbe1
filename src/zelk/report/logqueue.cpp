#include "report/logqueue.h"

#include <cstring>
#include <utility>

namespace zelk {
namespace {

/// Precedes the thread name and the message of each item in a block.
struct ItemHeader {
    int64 time;
    size_t textLength;
    unsigned int nameLength;
    unsigned int threadID;
    LogLevel level;
};

constexpr size_t k_BlockSize = 64 << 10; // small enough to stay in the CPU cache
constexpr size_t k_MaxBlocks = 1000; // blocks
constexpr size_t k_MaxSpareBlocks = 16;

}

bool LogQueue::Add(const LogItem& item)
{
    const ItemHeader header{item.time.TotalMilliseconds(), item.text.size(),
                            static_cast<unsigned int>(item.threadName.size()),
                            static_cast<unsigned int>(item.threadID), item.level};

    std::lock_guard hold(m_Lock);
    if (m_Blocks.empty() || m_Blocks.back().size() >= k_BlockSize) {
        if (m_Spare.empty())
            m_Spare.emplace_back();
        m_Blocks.push_back(std::move(m_Spare.back()));
        m_Spare.pop_back();
    }
    std::string& block = m_Blocks.back();
    block.append(reinterpret_cast<const char*>(&header), sizeof header);
    block += item.threadName;
    block += item.text;
    return m_Scheduled && m_Blocks.size() < k_MaxBlocks;
}

void LogQueue::SetScheduled()
{
    std::lock_guard hold(m_Lock);
    m_Scheduled = true;
}

bool LogQueue::IsOverfull() const
{
    std::lock_guard hold(m_Lock);
    return m_Blocks.size() >= k_MaxBlocks;
}

vector<std::string> LogQueue::Take()
{
    std::lock_guard hold(m_Lock);
    m_Scheduled = false;
    return std::exchange(m_Blocks, {});
}

LogItem LogQueue::Unpack(std::string_view& block)
{
    ItemHeader header;
    memcpy(&header, block.data(), sizeof header);
    block.remove_prefix(sizeof header);

    const std::string_view name = block.substr(0, header.nameLength);
    const std::string_view text = block.substr(header.nameLength, header.textLength);
    block.remove_prefix(header.nameLength + header.textLength);
    return {Time(header.time), header.level, header.threadID, name, text};
}

void LogQueue::Recycle(vector<std::string> blocks)
{
    std::lock_guard hold(m_Lock);
    for (std::string& block : blocks) {
        const bool oversized = block.capacity() > 2 * k_BlockSize;
        if (oversized || m_Spare.size() == k_MaxSpareBlocks)
            continue;
        block.clear();
        m_Spare.push_back(std::move(block));
    }
}

}
