#pragma once

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <fstream>
#include <functional>
#include <random>
#include <string>

#include <zelk/exception.h>

/// What may become of a record between its writer and its reader.
namespace test {

/// While it lives, the process may use `extra` bytes more than now; what asks for more gets
/// std::bad_alloc. Sanitizers need their memory themselves.
class MemoryLimit {
public:
    explicit MemoryLimit([[maybe_unused]] size_t extra)
    {
        getrlimit(RLIMIT_DATA, &m_Before);
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
        Set({std::min<rlim_t>(DataSize() + extra, m_Before.rlim_max), m_Before.rlim_max});
#endif
    }
    ~MemoryLimit()
    {
        Set(m_Before);
    }
    MemoryLimit(const MemoryLimit&) = delete;
    MemoryLimit& operator=(const MemoryLimit&) = delete;

private:
    static void Set(const rlimit& limit)
    {
        setrlimit(RLIMIT_DATA, &limit);
    }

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

/// Reads a record that may be damaged: the reader returns what it has or throws an Exception.
inline void ReadDamaged(const std::string& record, const ReadRecord& read)
{
    try {
        read(record);
    } catch (const zelk::Exception&) {
    } catch (const std::exception& e) {
        ADD_FAILURE() << e.what() << " while reading " << testing::PrintToString(record);
    }
}

/// One to four edits of the kinds that break readers: extreme counts, missing and repeated parts.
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

/// Has `read` read a record cut at every byte, with every bit flipped, and with `edits` random
/// damages, the same in every run.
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
