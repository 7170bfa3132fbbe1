#include <plonix/framepattern.h>

#include <cctype>

#include <zelk/file.h>
#include <zelk/format.h>

namespace plonix {
namespace {

constexpr std::string_view k_DecimalDigits = "0123456789";
constexpr std::string_view k_Separators = "._-";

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

FramePattern::Match FramePattern::Replace(const String& name, int first, int length)
{
    const String number = name.Mid(first, length);
    const bool isPadded = number[number[0] == '-'] == '0';
    const String conversion = isPadded ? SFormat("%%0%dd", length) : "%d";
    return {FramePattern(Escape(name.Left(first)) + conversion + Escape(name.Mid(first + length))),
            number.Int(), length, name.Length() - first - length,
            first > 0 && std::isalpha(static_cast<unsigned char>(name[first - 1])) != 0};
}

std::optional<FramePattern::Match> FramePattern::FromName(const String& name, Minus minus)
{
    const int last = name.ReverseFindOneOf(k_DecimalDigits);
    if (last < 0)
        return std::nullopt;

    const int digits = name.ReverseFindOneNotOf(k_DecimalDigits, last) + 1;
    const int first = digits - (minus == Minus::IsSign && digits > 0 && name[digits - 1] == '-');
    return Replace(name, first, last + 1 - first);
}

vector<FramePattern::Match> FramePattern::AllFromName(const Path& file, Minus minus)
{
    constexpr int k_UsualLength = 4;

    const int nameStart = file.Length() - file.Leaf().Length();
    vector<Match> matches;
    for (int end = ExtensionStart(file); end > nameStart;) {
        const int last = file.ReverseFindOneOf(k_DecimalDigits, end - 1);
        if (last < nameStart)
            break;
        const int digits = file.ReverseFindOneNotOf(k_DecimalDigits, last) + 1;
        const int sign = digits - 1;
        const bool hasMinus = minus == Minus::IsSign && sign >= nameStart && file[sign] == '-';
        if (hasMinus)
            matches.push_back(Replace(file, sign, last + 1 - sign));
        if (!hasMinus || sign == nameStart
            || k_Separators.find(file[sign - 1]) == k_Separators.npos)
            matches.push_back(Replace(file, digits, last + 1 - digits));
        // In "00001", the last four digits are no other number.
        const int lastFour = last + 1 - k_UsualLength;
        if (lastFour > digits && file.Mid(digits, lastFour - digits).ReverseFindOneNotOf("0") >= 0)
            matches.push_back(Replace(file, lastFour, k_UsualLength));
        end = digits;
    }
    return matches;
}

Path FramePattern::Fill(int frame, int minimumWidth) const
{
    Path name;
    for (std::string_view rest = m_Pattern; !rest.empty();) {
        if (const auto conversion = rest[0] == '%' ? ReadConversion(rest) : std::nullopt) {
            name += conversion->text.size() == 2 ? SFormat("%0*d", minimumWidth, frame)
                                                 : SFormat(String(conversion->text).c_str(), frame);
            rest.remove_prefix(conversion->text.size());
        } else {
            name += rest[0];
            rest.remove_prefix(rest.starts_with("%%") ? 2 : 1);
        }
    }
    return name;
}

vector<Path> FramePattern::Names(int frame) const
{
    constexpr int k_LongestPadding = 8;

    vector<Path> names = {Fill(frame)};
    if (Fill(frame, k_LongestPadding) == names[0]) {
        if (frame < 0) {
            const FramePattern withRoomForSign(
                ReplaceConversion([](int width) { return SFormat("%%0%dd", width + 1); }));
            names.push_back(withRoomForSign.Fill(frame));
        }
        return names;
    }
    for (int width = 2; width <= k_LongestPadding; ++width) {
        if (Path name = Fill(frame, width); name != names.back())
            names.push_back(std::move(name));
    }
    return names;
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
