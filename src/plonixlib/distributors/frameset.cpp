#include <plonix/frameset.h>

#include <array>
#include <bit>

namespace plonix {
namespace {

constexpr int k_WordBits = 64;
constexpr int k_BlockWords = 64;
constexpr int k_BlockBits = k_WordBits * k_BlockWords;
constexpr uint64 k_AllBits = ~0ULL;

using Words = std::array<uint64, k_BlockWords>;

constexpr Words k_FullWords = [] {
    Words words;
    words.fill(k_AllBits);
    return words;
}();

/// Rounds down, also for negative numbers.
int64 StartOfBlock(int64 number)
{
    return number & ~int64{k_BlockBits - 1};
}

void SetBits(Words& words, int64 first, int64 last)
{
    for (int64 word = first / k_WordBits; word <= last / k_WordBits; ++word) {
        const int64 low = std::max<int64>(first - word * k_WordBits, 0);
        const int64 high = std::min<int64>(last - word * k_WordBits, k_WordBits - 1);
        words[word] |= (k_AllBits << low) & (k_AllBits >> (k_WordBits - 1 - high));
    }
}

/// Returns the first bit at or after `from` that has the given value, or `k_BlockBits`.
int64 FindBit(const Words& words, int64 from, bool value)
{
    while (from < k_BlockBits) {
        const uint64 word = value ? words[from / k_WordBits] : ~words[from / k_WordBits];
        if (const uint64 rest = word >> from % k_WordBits)
            return from + std::countr_zero(rest);
        from += k_WordBits - from % k_WordBits;
    }
    return k_BlockBits;
}

/// Returns the last set bit at or before `from`, or -1.
int64 FindBitBackward(const Words& words, int64 from)
{
    while (from >= 0) {
        if (const uint64 rest = words[from / k_WordBits] << (k_WordBits - 1 - from % k_WordBits))
            return from - std::countl_zero(rest);
        from -= from % k_WordBits + 1;
    }
    return -1;
}

}

/// The members from `start` to `start + k_BlockBits - 1`.
struct FrameSet::Block {
    int start;
    int count;
    std::shared_ptr<const Words> ownWords; // null if the block is full

    const Words& GetWords() const { return ownWords ? *ownWords : k_FullWords; }
    int64 Last() const { return int64{start} + k_BlockBits - 1; }

    /// Adds nothing if no bit is set.
    static void Append(vector<Block>& blocks, int64 start, const Words& words)
    {
        int count = 0;
        for (const uint64 word : words)
            count += word ? std::popcount(word) : 0;
        if (count > 0) {
            blocks.push_back({static_cast<int>(start), count,
                              count < k_BlockBits ? std::make_shared<Words>(words) : nullptr});
        }
    }

    /// Skips the blocks that end before `number`.
    static std::span<const Block> From(std::span<const Block> blocks, int64 number)
    {
        return {std::ranges::lower_bound(blocks, number, {}, &Block::Last), blocks.end()};
    }
};

FrameSet::FrameSet(FrameRange range) : FrameSet(vector<FrameRange>{range}) {}

FrameSet::FrameSet(vector<FrameRange> ranges)
{
    std::ranges::sort(ranges, {}, &FrameRange::first);

    vector<Block> blocks;
    Words words{};
    int64 start = 0;
    int64 next = k_AllNumbers.first; // overlapping ranges must not be walked again
    for (const FrameRange& range : ranges) {
        for (next = std::max<int64>(next, range.first); next <= range.last;) {
            if (StartOfBlock(next) != start) {
                Block::Append(blocks, start, std::exchange(words, {}));
                start = StartOfBlock(next);
            }
            const int64 last = std::min<int64>(range.last, start + k_BlockBits - 1);
            SetBits(words, next - start, last - start);
            next = last + 1;
        }
    }
    Block::Append(blocks, start, words);
    Assign(std::move(blocks));
}

std::span<const FrameSet::Block> FrameSet::Blocks() const
{
    return m_Blocks ? std::span(*m_Blocks) : std::span<const Block>();
}

void FrameSet::Assign(vector<Block> blocks)
{
    m_Size = 0;
    for (const Block& block : blocks)
        m_Size += block.count;
    m_Blocks = blocks.empty() ? nullptr : std::make_shared<vector<Block>>(std::move(blocks));
}

bool FrameSet::has(int number) const
{
    return NextFrom(number) == number;
}

std::optional<int> FrameSet::NextFrom(int64 number) const
{
    for (const Block& block : Block::From(Blocks(), number)) {
        const int64 bit = FindBit(block.GetWords(), std::max<int64>(number - block.start, 0), true);
        if (bit < k_BlockBits)
            return block.start + bit;
    }
    return std::nullopt;
}

std::optional<int> FrameSet::PreviousFrom(int64 number) const
{
    const std::span<const Block> blocks = Blocks();
    auto block = std::ranges::upper_bound(blocks, number, {}, &Block::start);
    while (block != blocks.begin()) {
        --block;
        const int64 from = std::min(number, block->Last()) - block->start;
        if (const int64 bit = FindBitBackward(block->GetWords(), from); bit >= 0)
            return block->start + bit;
    }
    return std::nullopt;
}

vector<FrameRange> FrameSet::Runs(FrameRange window) const
{
    vector<FrameRange> runs;
    for (const Block& block : Block::From(Blocks(), window.first)) {
        if (block.start > window.last)
            break;

        const Words& words = block.GetWords();
        const int64 limit = std::min<int64>(window.last, block.Last()) - block.start + 1;
        int64 bit = std::max<int64>(int64{window.first} - block.start, 0);
        while ((bit = FindBit(words, bit, true)) < limit) {
            const int first = block.start + bit;
            bit = std::min(FindBit(words, bit, false), limit);
            if (runs.empty() || runs.back().last + 1 != first)
                runs.push_back({first, first});
            runs.back().last = block.start + bit - 1;
        }
    }
    return runs;
}

/// Applies a bitwise operation to the two sets. It must map two clear bits to a clear bit.
template <class Operation>
void FrameSet::Combine(const FrameSet& other, Operation operation)
{
    const bool keepOwn = operation(1ULL, 0ULL);
    const bool keepOther = operation(0ULL, 1ULL);

    vector<Block> blocks;
    blocks.reserve(keepOwn ? Blocks().size() + 1 : 0);
    std::span<const Block> others = other.Blocks();
    for (const Block& own : Blocks()) {
        for (; !others.empty() && others[0].start < own.start; others = others.subspan(1)) {
            if (keepOther)
                blocks.push_back(others[0]);
        }
        if (others.empty() || others[0].start != own.start) {
            if (keepOwn)
                blocks.push_back(own);
            continue;
        }

        if (own.ownWords != others[0].ownWords) {
            Words words;
            std::ranges::transform(own.GetWords(), others[0].GetWords(), words.begin(), operation);
            Block::Append(blocks, own.start, words);
        } else if (operation(1ULL, 1ULL)) {
            blocks.push_back(own);
        }
        others = others.subspan(1);
    }
    if (keepOther)
        blocks.insert(blocks.end(), others.begin(), others.end());
    Assign(std::move(blocks));
}

size_t FrameSet::insert(const FrameSet& other)
{
    const size_t before = m_Size;
    if (!other.empty())
        Combine(other, [](uint64 own, uint64 theirs) { return own | theirs; });
    return m_Size - before;
}

size_t FrameSet::erase(const FrameSet& other)
{
    const size_t before = m_Size;
    if (!other.empty())
        Combine(other, [](uint64 own, uint64 theirs) { return own & ~theirs; });
    return before - m_Size;
}

void FrameSet::intersect(const FrameSet& other)
{
    Combine(other, [](uint64 own, uint64 theirs) { return own & theirs; });
}

void FrameSet::KeepSteps(int origin, int step)
{
    if (step == 1)
        return;

    vector<Block> blocks;
    for (const Block& own : Blocks()) {
        Words words{};
        const int64 first = (int64{origin} - own.start) % step;
        for (int64 bit = first < 0 ? first + step : first; bit < k_BlockBits; bit += step)
            words[bit / k_WordBits] |= own.GetWords()[bit / k_WordBits] & 1ULL << bit % k_WordBits;
        Block::Append(blocks, own.start, words);
    }
    Assign(std::move(blocks));
}

void FrameSet::pop_at(const const_iterator& position)
{
    if (position.m_Set == this && position.m_Member)
        erase(*position);
}

FrameSet::const_iterator FrameSet::begin() const
{
    return {this, NextFrom(k_AllNumbers.first)};
}

FrameSet::const_iterator FrameSet::end() const
{
    return {this, std::nullopt};
}

FrameSet::const_iterator FrameSet::item_after(size_t count) const
{
    for (const Block& block : Blocks()) {
        if (count >= static_cast<size_t>(block.count)) {
            count -= block.count;
            continue;
        }

        int64 bit = FindBit(block.GetWords(), 0, true);
        for (; count > 0; --count)
            bit = FindBit(block.GetWords(), bit + 1, true);
        return {this, block.start + bit};
    }
    return end();
}

FrameSet::const_iterator& FrameSet::const_iterator::operator++()
{
    if (m_Member)
        m_Member = m_Set->NextFrom(int64{*m_Member} + 1);
    return *this;
}

FrameSet::const_iterator& FrameSet::const_iterator::operator--()
{
    if (m_Set)
        m_Member = m_Set->PreviousFrom(m_Member ? int64{*m_Member} - 1 : k_AllNumbers.last);
    return *this;
}

}
