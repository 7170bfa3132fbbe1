#include "output/outputreader.h"

#include <thread>

#include <zelk/exception.h>
#include <zelk/log.h>

namespace plonix {
namespace {

/// Moves the complete lines to the end of `lines`, and keeps the rest. Renderers that count up in one
/// line end its versions with CR.
void MoveLines(String& text, vector<String>& lines)
{
    const std::string_view all(text);
    size_t begin = 0;
    for (size_t end; (end = all.find_first_of("\r\n", begin)) != std::string_view::npos;) {
        if (all[end] == '\r' && end + 1 == all.size())
            break; // LF can follow
        lines.emplace_back(all.substr(begin, end - begin));
        begin = end + (all.substr(end, 2) == "\r\n" ? 2 : 1);
    }
    text = String(all.substr(begin));
}

}

OutputReader::OutputReader(std::unique_ptr<TextSource> source)
    : m_Shared(std::make_shared<Shared>())
{
    std::thread([shared = m_Shared, source = std::move(source)]() mutable {
        Run(*shared, *source);
        source.reset();
    }).detach();
}

OutputReader::~OutputReader()
{
    m_Shared->stop = true;
}

void OutputReader::Run(Shared& shared, TextSource& source)
{
    String text;
    try {
        for (bool more = true; more && !shared.stop;) {
            const int known = text.Length();
            more = source.Read(text);
            if (more && text.Length() == known)
                continue;
            vector<String> lines;
            MoveLines(text, lines);
            shared.news.With([&](News& news) {
                news.lines.insert(news.lines.end(), std::make_move_iterator(lines.begin()),
                                  std::make_move_iterator(lines.end()));
                news.unfinished = text;
                news.unfinished.TrimRight("\r");
                news.ended = !more;
            });
        }
    } catch (const Exception& e) {
        LogWarning("Output watching closed by an exception: " + e.Message());
        shared.news.With([&](News& news) {
            if (!text.Empty())
                news.lines.push_back(text);
            news.lines.push_back(e.Message());
            news.unfinished = e.DebugMessage();
            news.ended = true;
        });
    }
}

OutputReader::News OutputReader::Take()
{
    return m_Shared->news.Exchange({});
}

}
