#pragma once

#include <climits>

#include <plonix/framepattern.h>
#include <plonix/rendernames.h>
#include <plonix/stringhelpers.h>

/// Scenes that consist of one numbered file per frame.
namespace plonix {

/// Computed: the scene files of a unit's frames.
inline constexpr const char* p_ActualScene = "ActualScene";

/// Returns the name for a job that renders `scene`: its file name without quotes and extension.
String SceneName(const Path& scene);

/// Returns whether the last number in the file's own name can be its frame. A version, as in
/// "hero_v002.mi", cannot, nor can a time such as "20260110123000".
bool HasFrameNumber(const Path& file);

struct SceneSequence {
    struct Rules {
        int minimumDigits = 1;
        int maximumDigits = INT_MAX;
        const char* trimFromName = "._-";
        bool needsNeighbour = true;
    };

    /// Takes the last digits in the file's name as its frame. Returns nothing if they are a version,
    /// or, with `needsNeighbour`, unless a file for the previous or the next frame exists.
    static std::optional<SceneSequence> Find(const Path& scene, const Rules& rules);

    /// Sets "Name" and "Range".
    void Describe(OptionMap& values) const;
    /// Returns the path of the files with `placeholder(its number of digits)` for the frame.
    Path ReplaceFrame(const std::function<String(int digits)>& placeholder) const;

    String name;
    FramePattern pattern;
    FrameRange frames;
    int frame; // of the given file
};

/// Returns `toArgument` of each frame's file, separated by spaces. Throws if the result would be too
/// long for a command line.
String ListSceneFiles(const FramePattern& pattern, const vector<FrameRange>& frames,
                      const std::function<String(const Path&)>& toArgument);

}
