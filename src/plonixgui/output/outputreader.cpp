#include "output/linereader.h"

#include <thread>

#include <zelk/exception.h>
#include <zelk/log.h>

namespace plonix {
namespace {

/// Moves the complete lines to the end of `lines`, and keeps the rest.
void MoveLines(String& text, vector<String>& lines)
{
    const std::string_view all(text);
    size_t begin = 0;
    for (size_t end; (end = all.find('\n', begin)) != std::string_view::npos; begin = end + 1) {
        const bool carriageReturn = end > begin && all[end - 1] == '\r';
        lines.emplace_back(all.substr(begin, end - begin - carriageReturn));
    }
    text = String(all.substr(begin));
}

}

LineReader::LineReader(std::unique_ptr<TextSource> source) : m_Shared(std::make_shared<Shared>())
{
    std::thread([shared = m_Shared, source = std::move(source)]() mutable {
        Run(*shared, *source);
        source.reset();
    }).detach();
}

LineReader::~LineReader()
{
    m_Shared->stop = true;
}

void LineReader::Run(Shared& shared, TextSource& source)
{
    String text;
    try {
        for (bool more = true; more && !shared.stop;) {
            more = source.Read(text);
            if (!more && !text.Empty())
                text += '\n';
            vector<String> lines;
            MoveLines(text, lines);
            shared.lines.With([&lines](vector<String>& waiting) {
                waiting.insert(waiting.end(), std::make_move_iterator(lines.begin()),
                               std::make_move_iterator(lines.end()));
            });
        }
    } catch (const Exception& e) {
        LogWarning("The output can no longer be read: " + e.Message());
        shared.lines.With([&](vector<String>& waiting) {
            waiting.insert(waiting.end(), {text, e.Message(), e.DebugMessage()});
        });
    }
}

vector<String> LineReader::Take()
{
    return m_Shared->lines.With([](vector<String>& lines) { return std::exchange(lines, {}); });
}

}
