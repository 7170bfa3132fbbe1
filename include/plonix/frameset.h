#pragma once

#include <algorithm>
#include <iterator>
#include <limits>
#include <memory>
#include <optional>
#include <span>
#include <utility>

#include <zelk/string.h>

namespace plonix {

using namespace zelk;

/// The numbers from `first` to `last` inclusive. Empty if `last` is less than `first`.
struct FrameRange {
    int first = 0;
    int last = 0;

    /// Reads "7", "1-10" or "-5--3", without reordering the two numbers. A part that is not a number
    /// reads as 0.
    static FrameRange Parse(const String& text);
    String ToString() const;

    int64 Size() const { return std::max<int64>(0, int64{last} - first + 1); }
    bool operator==(const FrameRange&) const = default;
};

/// A set of frame or slice numbers, stored as one bit per number.
///
/// The bits lie in immutable blocks that copies share, so a copy costs one pointer, and a change
/// copies only the blocks that it touches. Empty and full blocks take no memory of their own.
///
/// Any number of threads can use copies of one set; a single object is not thread-safe. A change
/// invalidates all iterators.
class FrameSet {
public:
    class const_iterator;

    static constexpr FrameRange k_AllNumbers{std::numeric_limits<int>::min(),
                                             std::numeric_limits<int>::max()};
    /// The most numbers that a set read from a string may span, lowest to highest.
    static constexpr int64 k_MaxSpan = 1 << 27;

    FrameSet() = default;
    explicit FrameSet(FrameRange range);
    /// The ranges may overlap and be in any order.
    explicit FrameSet(vector<FrameRange> ranges);

    /// Returns the numbers that InsertRanges adds.
    static FrameSet Parse(const String& text);
    /// Adds the numbers of a string such as "1-100,120,200-190". Skips, with a warning, each entry
    /// that would make the set span more than `k_MaxSpan`, and then returns false.
    bool InsertRanges(const String& text);
    /// Returns the ascending runs, such as "1-3,7,9-10".
    String as_string() const;

    bool empty() const { return m_Size == 0; }
    size_t size() const { return m_Size; }
    bool has(int number) const;
    /// The lowest and the highest member; 0 if the set is empty.
    int head() const { return NextFrom(k_AllNumbers.first).value_or(0); }
    int tail() const { return PreviousFrom(k_AllNumbers.last).value_or(0); }
    /// The lowest member that is at least `number`, and the highest that is at most `number`.
    std::optional<int> NextFrom(int64 number) const;
    std::optional<int> PreviousFrom(int64 number) const;
    /// Returns the maximal runs of consecutive members inside `window`, in ascending order.
    vector<FrameRange> Runs(FrameRange window = k_AllNumbers) const;

    const_iterator begin() const;
    const_iterator end() const;
    /// Returns `begin()` advanced `count` times, or `end()`.
    const_iterator item_after(size_t count) const;

    // These return whether, or how many, numbers were added or removed.

    bool insert(int number) { return insert(number, number) > 0; }
    size_t insert(int first, int last) { return insert(FrameSet(FrameRange{first, last})); }
    size_t insert(const FrameSet& other);
    bool erase(int number) { return erase(number, number) > 0; }
    size_t erase(int first, int last) { return erase(FrameSet(Runs({first, last}))); }
    size_t erase(const FrameSet& other);

    void intersect(const FrameSet& other);
    /// Keeps only the numbers whose distance to `origin` is a multiple of `step`.
    void KeepSteps(int origin, int step);
    void pop_head() { erase(head()); }
    void pop_tail() { erase(tail()); }
    /// Does nothing for `end()` or for an iterator of another set.
    void pop_at(const const_iterator& position);
    void clear() { *this = FrameSet(); }
    void swap(FrameSet& other) noexcept { std::swap(*this, other); }

private:
    struct Block;

    std::span<const Block> Blocks() const;
    void Assign(vector<Block> blocks);
    template <class Operation>
    void Combine(const FrameSet& other, Operation operation);

    std::shared_ptr<const vector<Block>> m_Blocks; // ascending, and none is empty
    size_t m_Size = 0;
};

/// Visits the members in ascending order. Decrementing `begin()` gives `end()`.
class FrameSet::const_iterator {
public:
    using iterator_category = std::bidirectional_iterator_tag;
    using value_type = int;
    using difference_type = std::ptrdiff_t;

    const_iterator() = default;

    int operator*() const { return m_Member.value_or(0); }
    const_iterator& operator++();
    const_iterator& operator--();
    const_iterator operator++(int) { return std::exchange(*this, ++const_iterator(*this)); }
    const_iterator operator--(int) { return std::exchange(*this, --const_iterator(*this)); }
    bool operator==(const const_iterator&) const = default;

private:
    friend class FrameSet;

    const_iterator(const FrameSet* set, std::optional<int> member) : m_Set(set), m_Member(member) {}

    const FrameSet* m_Set = nullptr;
    std::optional<int> m_Member; // empty at the end
};

/// Splits a string such as "1-100,120" into its entries.
vector<FrameRange> ParseRanges(const String& text);
/// Appends one entry to such a string.
void AppendRange(String& text, FrameRange range);

}
