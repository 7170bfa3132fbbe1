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
class OutputReader {
public:
    explicit OutputReader(std::unique_ptr<TextSource> source);
    ~OutputReader();
    OutputReader(const OutputReader&) = delete;
    OutputReader& operator=(const OutputReader&) = delete;

    struct News {
        vector<String> lines;
        /// The beginning of the next line, if that has changed.
        String unfinished;
        bool ended = false; ///< Nothing will follow.
    };

    /// Returns what has arrived since the last call.
    News Take();

private:
    struct Shared {
        Guarded<News> news;
        std::atomic<bool> stop = false;
    };

    static void Run(Shared& shared, TextSource& source);

    const std::shared_ptr<Shared> m_Shared;
};

}
