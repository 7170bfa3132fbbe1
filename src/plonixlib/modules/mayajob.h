#pragma once

#include <plonix/renderjob.h>

#include "modules/slices.h"

namespace plonix {

inline constexpr const char* p_ImageCheck = "ImageCheck";
inline constexpr const char* p_ImageNotEnd = "ImageNotEnd";
inline constexpr const char* p_ImageNotStart = "ImageNotStart";
inline constexpr const char* p_mrVerbosity = "mrVerbosity";
inline constexpr const char* p_Project = "Project";
inline constexpr const char* p_RegionName = "RegionName";
inline constexpr const char* p_RenderDir = "RenderDir";
inline constexpr const char* p_ReportCrash = "ReportCrash";

/// A product's rules for finding image names in the renderer's output.
class MayaImageInfo {
public:
    /// Reads the defaults of "ImageCheck", "ImageNotStart" and "ImageNotEnd".
    explicit MayaImageInfo(const UID& type);

    /// Returns an empty path if the line names no image.
    Path FindImage(const String& line) const;

private:
    vector<String> m_Checks; // "start/end"; without an end, the name is the rest of the line
    vector<String> m_NotStarts;
    vector<String> m_NotEnds;
};

/// Runs one of Maya's command-line programs with the product's "CommandString".
///
/// As thread-safe as ProcessJob.
class MayaJob : public RenderJob {
public:
    MayaJob() = default;
    explicit MayaJob(std::unique_ptr<Distributor> distributor) : RenderJob(std::move(distributor))
    {
    }

    String CreateCommandLine(Path& executable) override;
    void PrepareEnvironment(Platform::TempEnvMap& environment) override;
    void ProcessLine(const String& line) override;

protected:
    /// Maya ends with an error code after some harmless errors. A slice must have named its image,
    /// because nothing checks the file.
    bool ExcusesExitCode() const override;
    /// Returns the expanded "CommandString".
    virtual String CreateArguments() const
    {
        return FormatCommand(GetParameterOrOption(p_CommandString, /*expand=*/false));
    }

private:
    std::optional<MayaImageInfo> m_ImageInfo; // read when the first line arrives
};

/// The get handler of "SubRange". With a fractional "SequenceBy", it extends the range to the last
/// step before the next whole frame.
String SubRangeHandler(const PlonixObject& object, const String& name);

// A single image in slices (mayaslices.cpp)

std::shared_ptr<Job> CreateMayaSingleJob(const UID& type);
void AddMayaSliceRows(Product& product);

// The image converter (mayaimgcvt.cpp)

std::shared_ptr<Job> CreateImgCvtJob(const UID& type);
/// The converter's product has these rows before, and after, those of all Maya products.
void AddImgCvtSequenceRows(Product& product);
void AddImgCvtOptionRows(Product& product);
/// Turns one image of "InSequence" or "OutSequence" into a pattern, and finds the input's range.
void DetectImgCvtSequence(const String& changed, OptionMap& values);

}
