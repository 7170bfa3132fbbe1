#include "base/packedenginehistory.h"

namespace plonix {

PackedEngineHistory::PackedEngineHistory(const EngineHistory& history)
{
    for (const EngineHistoryElement& element : history)
        Push(element, history.size());
}

void PackedEngineHistory::Push(const EngineHistoryElement& element, uint64 maximum)
{
    const size_t kept = std::max<uint64>(maximum, 1) - 1;
    if (m_Heads.size() > kept)
        DropOldest(m_Heads.size() - kept);

    const std::string_view text = element.text;
    m_Texts += text;
    m_Heads.push_back({element.time, element.id, text.size()});
}

void PackedEngineHistory::DropOldest(size_t count)
{
    size_t textSize = 0;
    for (const Head& head : std::span(m_Heads).first(count))
        textSize += head.textSize;
    m_Texts.erase(0, textSize);
    m_Heads.erase(m_Heads.begin(), m_Heads.begin() + count);
}

EngineHistory PackedEngineHistory::Unpack() const
{
    EngineHistory history;
    for (std::string_view texts = m_Texts; const Head& head : m_Heads) {
        history.push_back({head.time, head.id, texts.substr(0, head.textSize)});
        texts.remove_prefix(head.textSize);
    }
    return history;
}

std::optional<EngineHistoryElement> PackedEngineHistory::Newest() const
{
    if (m_Heads.empty())
        return std::nullopt;

    const Head& head = m_Heads.back();
    return EngineHistoryElement{head.time, head.id, m_Texts.substr(m_Texts.size() - head.textSize)};
}

bool PackedEngineHistory::Contains(const EngineHistoryElement& element) const
{
    for (std::string_view texts = m_Texts; const Head& head : m_Heads) {
        if (head.id == element.id && head.time.GetOriginalTime() == element.time.GetOriginalTime()
            && texts.substr(0, head.textSize) == std::string_view(element.text))
            return true;
        texts.remove_prefix(head.textSize);
    }
    return false;
}

}
