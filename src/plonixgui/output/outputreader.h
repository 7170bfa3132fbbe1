#pragma once

#include <atomic>
#include <memory>

#include <zelk/guarded.h>
#include <zelk/string.h>

namespace plonix {
using namespace zelk;

/// Text that may still grow. Used by one thread, which also destroys it.
class TextSource {
public:
    virtual ~TextSource() = default;

    /// Appends what there is, after waiting for at most half a second. Returns false at the end.
    /// Throws if the text cannot be read.
    virtual bool Read(String& text) = 0;
};

/// Reads the lines of a source on a thread of its own. The destructor does not wait for it: the
/// thread ends by itself, and destroys the source then.
class LineReader {
public:
    explicit LineReader(std::unique_ptr<TextSource> source);
    ~LineReader();
    LineReader(const LineReader&) = delete;
    LineReader& operator=(const LineReader&) = delete;

    /// Returns the lines that have arrived since the last call.
    vector<String> Take();

private:
    struct Shared {
        Guarded<vector<String>> lines;
        std::atomic<bool> stop = false;
    };

    static void Run(Shared& shared, TextSource& source);

    const std::shared_ptr<Shared> m_Shared;
};

}
