#include "jobs/scanner.h"

#include <algorithm>
#include <optional>
#include <utility>

#include <plonix/job.h>

namespace plonix {
namespace {

constexpr uint64 k_LookupCost = 1024;

/// A reference whose value is being expanded on this thread.
class ActiveReference {
public:
    ActiveReference(const void* source, std::string_view text)
        : m_Source(source),
          m_Text(text),
          m_Outer(std::exchange(t_Innermost, this))
    {
    }
    ~ActiveReference() { t_Innermost = m_Outer; }
    ActiveReference(const ActiveReference&) = delete;
    ActiveReference& operator=(const ActiveReference&) = delete;

    bool ClosesCycle() const
    {
        for (const ActiveReference* outer = m_Outer; outer; outer = outer->m_Outer) {
            if (outer->m_Source == m_Source && outer->m_Text == m_Text)
                return true;
        }
        return false;
    }

private:
    static inline constinit thread_local const ActiveReference* t_Innermost = nullptr;

    const void* const m_Source;
    const std::string_view m_Text;
    const ActiveReference* const m_Outer;
};

String ResolveReference(const String& text, const ValueSource& source)
{
    Expansion::Charge(k_LookupCost);
    const ActiveReference active(source.Identity(), text);
    const bool cycle = active.ClosesCycle();

    String value = Job::_GetNonJobParameter(text);
    if (value.Empty())
        value = cycle ? source.LookupUnexpanded(text) : source.Lookup(text);

    // Unlike all other values, the sequence name is not expanded a second time.
    if (cycle || (text %= "SequenceName"))
        return value;
    return ExpandTemplate(value, source);
}

/// Returns the position of the ')' that matches an opening parenthesis just before `text`.
size_t FindClosingParenthesis(std::string_view text)
{
    int depth = 1;
    for (size_t i = 0; i < text.size(); ++i) {
        depth += (text[i] == '(') - (text[i] == ')');
        if (depth == 0)
            return i;
    }
    return std::string_view::npos;
}

constexpr bool IsTemplateSyntax(char c)
{
    return c == '$' || c == '[' || c == ']';
}

class TemplateScanner {
public:
    TemplateScanner(std::string_view text, const ValueSource& source)
        : m_Rest(text),
          m_Source(source)
    {
    }

    String Scan()
    {
        m_Output.reserve(2 * m_Rest.size());
        while (!m_Rest.empty())
            ScanNext();
        DropOpenSegment();
        return std::move(m_Output);
    }

private:
    /// A segment is written to the output as it is scanned, beginning with its '['.
    struct Segment {
        size_t start;
        bool hasReference = false;
        bool lastValueEmpty = false;
    };

    void ScanNext()
    {
        Write(Take(std::ranges::find_if(m_Rest, IsTemplateSyntax) - m_Rest.begin()));

        if (m_Rest.starts_with("$("))
            ScanReference();
        else if (Skip('$'))
            ScanEscape();
        else if (Skip('['))
            OpenSegment();
        else if (Skip(']'))
            CloseSegment();
    }

    void ScanReference()
    {
        const size_t length = FindClosingParenthesis(m_Rest.substr(2));
        const String value = length == std::string_view::npos
            ? String(Take(m_Rest.size()))
            : ResolveReference(Take(length + 3).substr(2, length), m_Source);

        Write(value);
        if (m_Segment) {
            m_Segment->hasReference = true;
            m_Segment->lastValueEmpty = value.Empty();
        }
    }

    void ScanEscape()
    {
        if (m_Rest.empty())
            return;
        const char next = m_Rest.front();
        const bool escaped = next == '$' || next == '[' || (next == ']' && m_Segment);
        Write(escaped ? Take(1) : "$");
    }

    void OpenSegment()
    {
        DropOpenSegment();
        m_Segment = Segment{m_Output.size()};
        Write("[");
    }

    void CloseSegment()
    {
        if (!m_Segment || !m_Segment->hasReference)
            Write("]");
        else if (m_Segment->lastValueEmpty)
            DropOpenSegment();
        else
            m_Output.erase(m_Segment->start, 1);
        m_Segment.reset();
    }

    void DropOpenSegment()
    {
        if (m_Segment)
            m_Output.resize(m_Segment->start);
    }

    std::string_view Take(size_t length)
    {
        const std::string_view taken = m_Rest.substr(0, length);
        m_Rest.remove_prefix(length);
        return taken;
    }

    bool Skip(char c)
    {
        if (!m_Rest.starts_with(c))
            return false;
        m_Rest.remove_prefix(1);
        return true;
    }

    void Write(std::string_view text)
    {
        Expansion::CheckSize(m_Output.size() + text.size());
        m_Output += text;
    }

    std::string_view m_Rest;
    const ValueSource& m_Source;
    std::string m_Output;
    std::optional<Segment> m_Segment;
};

}

String ExpandTemplate(const String& text, const ValueSource& source)
{
    const Expansion expansion;
    Expansion::Charge(text.Length());

    if (std::ranges::none_of(text, IsTemplateSyntax))
        return text;
    return TemplateScanner(text, source).Scan();
}

}
