#pragma once

#include <zelk/instream.h>
#include <zelk/outstream.h>
#include <zelk/time.h>

namespace plonix {

using namespace zelk;

class JobHistory;
class PlonixObject;
class WorkHistoryElement;
struct EngineHistoryElement;
struct Query;

/// Either writes or reads the fields of a message, so that one list serves both directions:
///
///     void StopWorkMsg::Fields(Wire& wire)
///     {
///         wire(m_ID, m_Status);
///         if (wire.Version() >= k_StopReasonAdded)
///             wire(m_Reason);
///     }
///
/// A field can have any type for which there is a `Transfer` function. Streams must be in binary
/// mode. Malformed input throws.
class Wire {
public:
    class Block;
    class UnadjustedTimes;

    /// `version` is that of the writer, in both directions.
    Wire(OutStream& out, unsigned version) : m_Out(&out), m_Version(version) {}
    Wire(InStream& in, unsigned version) : m_In(&in), m_Version(version) {}

    template <class... Fields>
    void operator()(Fields&... fields)
    {
        (Transfer(*this, fields), ...);
    }

    unsigned Version() const { return m_Version; }
    bool Reading() const { return m_In; }
    /// Only while reading.
    InStream& In() const { return *m_In; }
    /// Only while writing.
    OutStream& Out() const { return *m_Out; }

private:
    InStream* m_In = nullptr;
    OutStream* m_Out = nullptr;
    unsigned m_Version;
};

/// A versioned block that lasts as long as this object. A reader skips what it has not read.
class Wire::Block {
public:
    /// A reader ignores `revision` and `flags`.
    explicit Block(Wire& wire, signed char revision = 0, unsigned char flags = 0);

    /// Transfers plain values that must lie inside the block. Content that can exceed the block's
    /// 16-bit size goes through the wire instead.
    template <class... Fields>
    void operator()(Fields&... fields)
    {
        ((m_Wire.Reading() ? m_Reader.Get(fields) : m_Wire.Out().Put(fields)), ...);
    }

    /// The writer's flags.
    unsigned char Flags() const { return m_Wire.Reading() ? m_Reader.Flags() : m_Flags; }
    /// False once a reader has reached the end of the block; always true while writing.
    bool HasMore() const { return !m_Wire.Reading() || m_Wire.In().Position() < m_End; }

private:
    Wire& m_Wire;
    unsigned char m_Flags;
    int64 m_End = 0;
    InStream::Block m_Reader;
    OutStream::Marker m_Writer;
};

/// While one exists, times are read as they were written instead of being moved to our clock.
class [[nodiscard]] Wire::UnadjustedTimes {
public:
    explicit UnadjustedTimes(Wire& wire);
    ~UnadjustedTimes();
    UnadjustedTimes(const UnadjustedTimes&) = delete;
    UnadjustedTimes& operator=(const UnadjustedTimes&) = delete;

private:
    InStream* m_In;
    Time* m_Adjustment;
};

// Values that the streams know

template <class T>
    requires requires(InStream& in, T& value) { in.Get(value); }
void Transfer(Wire& wire, T& value)
{
    if (wire.Reading())
        wire.In().Get(value);
    else
        wire.Out().Put(value);
}

// Containers: a 32-bit count, then the elements. A reader never allocates by the count, so a false
// count costs no more than the bytes that are really there.

/// Replaces the content of a vector, deque or list. `transfer` handles one element.
template <class Sequence, class TransferElement>
void TransferSequence(Wire& wire, Sequence& sequence, TransferElement transfer)
{
    auto count = static_cast<unsigned>(sequence.size());
    wire(count);
    if (!wire.Reading()) {
        for (auto& element : sequence)
            transfer(element);
        return;
    }

    sequence.clear();
    while (count-- > 0)
        transfer(sequence.emplace_back());
}

template <class Sequence>
    requires requires(Sequence& sequence) { sequence.emplace_back(); }
void Transfer(Wire& wire, Sequence& sequence)
{
    TransferSequence(wire, sequence, [&](auto& element) { wire(element); });
}

/// Adds to the set.
template <class T, class Compare>
void Transfer(Wire& wire, set<T, Compare>& elements)
{
    vector<T> list(elements.begin(), elements.end());
    wire(list);
    if (wire.Reading())
        elements.insert(list.begin(), list.end());
}

/// Adds to the map. Of two entries with the same key, the later wins.
template <class Key, class Value, class Compare>
void Transfer(Wire& wire, map<Key, Value, Compare>& entries)
{
    vector<std::pair<Key, Value>> list(entries.begin(), entries.end());
    TransferSequence(wire, list, [&](auto& entry) { wire(entry.first, entry.second); });
    if (!wire.Reading())
        return;

    for (auto& [key, value] : list)
        entries.insert_or_assign(std::move(key), std::move(value));
}

// Records of the model

void Transfer(Wire& wire, PlonixObject& object);
void Transfer(Wire& wire, EngineHistoryElement& element);
void Transfer(Wire& wire, JobHistory& history);
void Transfer(Wire& wire, WorkHistoryElement& element);
void Transfer(Wire& wire, Query& query);

}
