#include <plonix/framepattern.h>

#include <zelk/file.h>
#include <zelk/format.h>

namespace plonix {
namespace {

constexpr std::string_view k_DecimalDigits = "0123456789";

/// An integer conversion such as "%04d".
struct Conversion {
    std::string_view text;
    int width;
};

/// `text` begins with '%'.
std::optional<Conversion> ReadConversion(std::string_view text)
{
    constexpr size_t k_MaxWidthDigits = 2;

    const size_t width = std::min(text.find_first_not_of("-+ 0", 1), text.size());
    const size_t letter = text.find_first_not_of(k_DecimalDigits, width);
    if (letter == text.npos || letter - width > k_MaxWidthDigits
        || std::string_view("diu").find(text[letter]) == text.npos)
        return std::nullopt;
    return Conversion{text.substr(0, letter + 1), String(text.substr(width, letter - width)).Int()};
}

/// The position in `file` where its extension begins. A number, as in "shot.exr.0001", is none.
int ExtensionStart(const Path& file)
{
    const String extension = file.Extension(/*withDot=*/true);
    const bool isNumber = extension.Mid(1).ReverseFindOneNotOf(k_DecimalDigits) < 0;
    return file.Length() - (isNumber ? 0 : extension.Length());
}

}

String FramePattern::Escape(String literal)
{
    return literal.Replace("%", "%%");
}

std::optional<FramePattern::Match> FramePattern::FromName(const String& name, Minus minus)
{
    const int last = name.ReverseFindOneOf(k_DecimalDigits);
    if (last < 0)
        return std::nullopt;

    const int digits = name.ReverseFindOneNotOf(k_DecimalDigits, last) + 1;
    const int first = digits - (minus == Minus::IsSign && digits > 0 && name[digits - 1] == '-');
    const int width = last + 1 - first;
    const String conversion = name[digits] == '0' ? SFormat("%%0%dd", width) : "%d";
    return Match{FramePattern(Escape(name.Left(first)) + conversion + Escape(name.Mid(last + 1))),
                 name.Mid(first, width).Int()};
}

vector<FramePattern::Match> FramePattern::AllFromName(const Path& file, Minus minus)
{
    const int nameStart = file.Length() - file.Leaf().Length();
    vector<Match> matches;
    for (int end = ExtensionStart(file); end > nameStart;) {
        const int last = file.ReverseFindOneOf(k_DecimalDigits, end - 1);
        if (last < nameStart)
            break;
        Match match = *FromName(file.Left(last + 1), minus);
        match.pattern = FramePattern(match.pattern.Text() + Escape(file.Mid(last + 1)));
        matches.push_back(std::move(match));
        end = file.ReverseFindOneNotOf(k_DecimalDigits, last) + 1;
    }
    return matches;
}

vector<FramePattern::Match> FramePattern::AllFromName(const Path& file, const FrameSet& frames)
{
    return AllFromName(file, frames.head() < 0 ? Minus::IsSign : Minus::IsSeparator);
}

Path FramePattern::Fill(int frame) const
{
    Path name;
    for (std::string_view rest = m_Pattern; !rest.empty();) {
        if (const auto conversion = rest[0] == '%' ? ReadConversion(rest) : std::nullopt) {
            name += SFormat(String(conversion->text).c_str(), frame);
            rest.remove_prefix(conversion->text.size());
        } else {
            name += rest[0];
            rest.remove_prefix(rest.starts_with("%%") ? 2 : 1);
        }
    }
    return name;
}

bool FramePattern::IsDisprovedBy(const Path& image, const FrameSet& frames) const
{
    if (frames.empty() || Fill(0) == Fill(1))
        return false;

    vector<Match> matches = AllFromName(image, Minus::IsSeparator);
    std::ranges::move(AllFromName(image, Minus::IsSign), std::back_inserter(matches));
    return std::ranges::any_of(matches, [&](const Match& match) {
        return !frames.has(match.frame) && Fill(match.frame) == image;
    });
}

String FramePattern::ReplaceConversion(const std::function<String(int)>& replace) const
{
    const std::string_view pattern = m_Pattern;
    for (size_t at = pattern.find('%'); at != pattern.npos; at = pattern.find('%', at + 2)) {
        if (const auto conversion = ReadConversion(pattern.substr(at)))
            return String(m_Pattern).Replace(at, conversion->text.size(),
                                             replace(conversion->width));
    }
    return m_Pattern;
}

FrameRange FramePattern::FindNeighbours(int frame) const
{
    FrameRange run{frame, frame};
    if (Fill(0) == Fill(1))
        return run;

    while (run.first > FrameSet::k_AllNumbers.first && File::Exists(Fill(run.first - 1)))
        --run.first;
    while (run.last < FrameSet::k_AllNumbers.last && File::Exists(Fill(run.last + 1)))
        ++run.last;
    return run;
}

}
