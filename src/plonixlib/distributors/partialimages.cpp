#include "distributors/partialimages.h"

#include <algorithm>

namespace plonix::RepeatMerge {

PartialImages::PartialImages(vector<PartialImage> images)
{
    std::ranges::stable_sort(images, {}, &PartialImage::frameIndex);
    for (auto first = images.begin(); first != images.end();) {
        const int nextChunkStart = (m_Chunks.size() + 1) * k_FramesPerChunk;
        const auto last = std::ranges::lower_bound(first, images.end(), nextChunkStart, {},
                                                   &PartialImage::frameIndex);
        m_Chunks.push_back(std::make_shared<Chunk>(first, last));
        first = last;
    }
}

std::span<const PartialImage> PartialImages::OfFrame(int frameIndex) const
{
    const size_t chunk = frameIndex / k_FramesPerChunk;
    if (chunk >= m_Chunks.size() || !m_Chunks[chunk])
        return {};
    return std::ranges::equal_range(*m_Chunks[chunk], frameIndex, {}, &PartialImage::frameIndex);
}

void PartialImages::ReplaceFrame(int frameIndex, const vector<PartialImage>& images)
{
    const size_t index = frameIndex / k_FramesPerChunk;
    if (index >= m_Chunks.size())
        m_Chunks.resize(index + 1);

    Chunk chunk = m_Chunks[index] ? *m_Chunks[index] : Chunk();
    const auto old = std::ranges::equal_range(chunk, frameIndex, {}, &PartialImage::frameIndex);
    chunk.insert(chunk.erase(old.begin(), old.end()), images.begin(), images.end());
    m_Chunks[index] = chunk.empty() ? nullptr : std::make_shared<Chunk>(std::move(chunk));
}

vector<PartialImage> PartialImages::All() const
{
    vector<PartialImage> images;
    for (const auto& chunk : m_Chunks) {
        if (chunk)
            images.insert(images.end(), chunk->begin(), chunk->end());
    }
    std::ranges::sort(images, {}, &PartialImage::order);
    return images;
}

}
