#pragma once

#include <optional>

#include <plonix/renderjob.h>

namespace plonix {

inline constexpr const char* p_SuccessTexts = "SuccessTexts";
inline constexpr const char* p_CheckForMultipleFiles = "CheckForMultipleFiles";
inline constexpr const char* p_SceneNumberLength = "SceneNumberLength";
inline constexpr const char* p_EnquoteActual = "EnquoteActual";
inline constexpr const char* p_HideSubrange = "HideSubrange";
inline constexpr const char* p_ImageStartText = "ImageStartText";
inline constexpr const char* p_ImageEndText = "ImageEndText";
inline constexpr const char* p_ImageNotEndText = "ImageNotEndText";
/// Computed: "SubRange", or empty if each frame has its own scene file.
inline constexpr const char* p_ActualSubRange = "ActualSubRange";

/// Runs a renderer that a ".ppx" module file describes. As thread-safe as ProcessJob.
class ProcessSequenceJob : public RenderJob {
public:
    /// The name of the get handler for "SubRange". It is installed when the library is loaded.
    static constexpr const char* k_SubRangeHandler = "VirtualModule::SubRange";

    bool GetParameter(const String& name, String& value) const override;

    String CreateCommandLine(Path& executable) override;
    void ProcessLine(const String& line) override;
    /// If the product has success strings, they alone decide.
    int CheckResult(int exitCode) override;

private:
    /// What to look for in the output, in lower case.
    struct Markers {
        vector<String> imageStarts;
        vector<String> imageEnds;
        vector<String> imageNotEnds;
        vector<String> successes;
    };

    String ActualScene() const;
    const Markers& GetMarkers();
    /// `start` is the position after the marker that announces an image.
    void ReadImageName(const String& line, const String& lowerCaseLine, int start);

    std::optional<Markers> m_Markers;
    bool m_SuccessSeen = false;
};

}
