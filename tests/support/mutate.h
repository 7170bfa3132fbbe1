#pragma once

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <fstream>
#include <functional>
#include <random>
#include <string>

#include <zelk/exception.h>

/// Helpers for testing readers with corrupted input.
namespace test {

/// Limits further allocation to `extra` bytes for the lifetime of the object; beyond that,
/// allocation throws std::bad_alloc. Has no effect in sanitizer builds, which reserve huge
/// mappings.
class MemoryLimit {
public:
    explicit MemoryLimit([[maybe_unused]] size_t extra)
    {
        getrlimit(RLIMIT_DATA, &m_Before);
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
        Set({std::min<rlim_t>(DataSize() + extra, m_Before.rlim_max), m_Before.rlim_max});
#endif
    }
    ~MemoryLimit() { Set(m_Before); }
    MemoryLimit(const MemoryLimit&) = delete;
    MemoryLimit& operator=(const MemoryLimit&) = delete;

private:
    static void Set(const rlimit& limit) { setrlimit(RLIMIT_DATA, &limit); }

    static size_t DataSize()
    {
        std::ifstream status("/proc/self/status");
        for (std::string word; status >> word;) {
            size_t kilobytes;
            if (word == "VmData:" && status >> kilobytes)
                return kilobytes * 1024;
        }
        return 0;
    }

    rlimit m_Before;
};

using ReadRecord = std::function<void(const std::string&)>;

/// Reads a possibly corrupt record. The reader may return or throw a zelk::Exception; any other
/// exception fails the test.
inline void ReadDamaged(const std::string& record, const ReadRecord& read)
{
    try {
        read(record);
    } catch (const zelk::Exception&) {
    } catch (const std::exception& e) {
        ADD_FAILURE() << e.what() << " while reading " << testing::PrintToString(record);
    }
}

/// Applies one to four edits that tend to break readers: extreme counts, deletions and repetitions.
inline std::string Damage(std::string record, std::mt19937& random)
{
    const auto below = [&](size_t limit) { return limit ? random() % limit : 0; };

    for (size_t edits = 1 + below(4); edits > 0; --edits) {
        const size_t at = below(record.size());
        const size_t count = std::min(1 + below(8), record.size() - at);
        switch (below(5)) {
        case 0: record.replace(at, count, count, "\x00\x01\x7F\x80\xFF"[below(5)]); break;
        case 1:
            record.replace(at, std::min<size_t>(count, 1), 1, static_cast<char>(random()));
            break;
        case 2: record.erase(at, count); break;
        case 3: record.insert(below(record.size()), record.substr(at, below(64))); break;
        case 4: record.insert(at, count, static_cast<char>(random())); break;
        }
    }
    return record;
}

/// Calls `read` with every truncation of the record, every single-bit flip, and `edits` random
/// mutations from a fixed seed.
inline void Mutate(const std::string& record, const ReadRecord& read, int edits = 2000)
{
    const MemoryLimit limit(256 << 20);

    for (size_t length = 0; length <= record.size(); ++length)
        ReadDamaged(record.substr(0, length), read);

    for (size_t bit = 0; bit < 8 * record.size(); ++bit) {
        std::string flipped = record;
        flipped[bit / 8] ^= static_cast<char>(1 << bit % 8);
        ReadDamaged(flipped, read);
    }

    std::mt19937 random(1);
    for (int i = 0; i < edits; ++i)
        ReadDamaged(Damage(record, random), read);
}

}
