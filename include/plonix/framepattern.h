#pragma once

#include <functional>

#include <plonix/frameset.h>
#include <zelk/path.h>

namespace plonix {

/// A file name with a printf-style placeholder for the frame number, such as "shot.%04d.exr".
///
/// Patterns come from jobs and from renderers, so they are never used as format strings. A value
/// type; not thread-safe.
class FramePattern {
public:
    struct Match;
    enum class Minus { IsSeparator, IsSign };

    explicit FramePattern(String pattern) : m_Pattern(std::move(pattern)) {}

    /// Doubles each '%', for a literal part of a pattern.
    static String Escape(String literal);
    /// Replaces the last run of digits in `name`. The placeholder has a width only if the digits
    /// begin with 0. Returns nothing if there is no digit.
    static std::optional<Match> FromName(const String& name, Minus minus);
    /// Does this for each run of digits in the file's own name, before its extension. The last four
    /// digits of a longer run are also replaced alone, as in "v20001.png". With `Minus::IsSign`, a run
    /// after a '-' is replaced both with and without it, because "shot-0001.png" can follow
    /// "shot--001.png". But after another separator, as in "shot.-001.png", it can only be a sign.
    static vector<Match> AllFromName(const Path& file, Minus minus);

    const String& Text() const { return m_Pattern; }
    /// Fills in each integer conversion, turns "%%" into "%" and copies everything else.
    Path Fill(int frame) const { return Fill(frame, /*minimumWidth=*/0); }
    /// Returns the names that a frame's file can have. A "%d" also stands for padded numbers, because
    /// the name of frame 1000, from which it was derived, does not tell how 999 is written. A padded
    /// negative number can have a sign besides its digits, as "-0001" has beside "0000".
    vector<Path> Names(int frame) const;
    /// Replaces the first integer conversion with `replace(its width)`, where no width is 0.
    String ReplaceConversion(const std::function<String(int width)>& replace) const;

    /// Returns the run of frames around `frame` whose files exist.
    FrameRange FindNeighbours(int frame) const;

private:
    /// Replaces `length` characters of `name` that begin with a digit or a sign.
    static Match Replace(const String& name, int first, int length);
    /// The width is for conversions that have none.
    Path Fill(int frame, int minimumWidth) const;

    String m_Pattern;
};

struct FramePattern::Match {
    FramePattern pattern;
    int frame;
    int numberLength; // in the name
    int restLength; // of the name after the number
    bool followsLetter; // as in "cam1" or "sh0010"
};

}
