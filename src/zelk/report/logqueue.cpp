#include "report/logqueue.h"

#include <cstring>
#include <utility>

namespace zelk {
namespace {

/// Behind it come the thread's name and the text.
struct PackedHead {
    int64 time;
    size_t textLength;
    unsigned int nameLength;
    unsigned int threadID;
    LogLevel level;
};

constexpr size_t k_PackSize = 64 << 10; // stays in the processor's cache until it is written
constexpr size_t k_Overfull = 1000; // packs
constexpr size_t k_MostSpare = 16;

}

bool LogQueue::Add(const LogItem& item)
{
    const PackedHead head{item.time.TotalMilliseconds(), item.text.size(),
                          static_cast<unsigned int>(item.threadName.size()),
                          static_cast<unsigned int>(item.threadID), item.level};

    std::lock_guard hold(m_Lock);
    if (m_Packs.empty() || m_Packs.back().size() >= k_PackSize) {
        if (m_Spare.empty())
            m_Spare.emplace_back();
        m_Packs.push_back(std::move(m_Spare.back()));
        m_Spare.pop_back();
    }
    std::string& pack = m_Packs.back();
    pack.append(reinterpret_cast<const char*>(&head), sizeof head);
    pack += item.threadName;
    pack += item.text;
    return m_Announced && m_Packs.size() < k_Overfull;
}

void LogQueue::SetAnnounced()
{
    std::lock_guard hold(m_Lock);
    m_Announced = true;
}

bool LogQueue::IsOverfull() const
{
    std::lock_guard hold(m_Lock);
    return m_Packs.size() >= k_Overfull;
}

vector<std::string> LogQueue::Take()
{
    std::lock_guard hold(m_Lock);
    m_Announced = false;
    return std::exchange(m_Packs, {});
}

LogItem LogQueue::Unpack(std::string_view& pack)
{
    PackedHead head;
    memcpy(&head, pack.data(), sizeof head);
    pack.remove_prefix(sizeof head);

    const std::string_view name = pack.substr(0, head.nameLength);
    const std::string_view text = pack.substr(head.nameLength, head.textLength);
    pack.remove_prefix(head.nameLength + head.textLength);
    return {Time(head.time), head.level, head.threadID, name, text};
}

void LogQueue::Recycle(vector<std::string> packs)
{
    std::lock_guard hold(m_Lock);
    for (std::string& pack : packs) {
        const bool oversized = pack.capacity() > 2 * k_PackSize;
        if (oversized || m_Spare.size() == k_MostSpare)
            continue;
        pack.clear();
        m_Spare.push_back(std::move(pack));
    }
}

}
