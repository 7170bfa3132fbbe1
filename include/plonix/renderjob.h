#pragma once

#include <functional>
#include <optional>

#include <plonix/processjob.h>
#include <plonix/rendernames.h>

namespace plonix {

class FramePattern;

/// A job whose units run a renderer. It installs the scene's fonts, learns the names of the images
/// from the renderer's output, and fails a unit whose images are missing or too small.
///
/// A job class supplies CreateCommandLine, and calls ProcessNewFilename from ProcessLine. Its units
/// are packets of frames unless it passes another distributor to the constructor.
///
/// As thread-safe as ProcessJob.
class RenderJob : public ProcessJob {
public:
    enum class SequenceRows { Omit, Include };

    /// Appends the parameters and commands of rendernames.h, and those of ProcessJob.
    static void FillProduct(Product& product, SequenceRows sequence);

    /// Returns the pattern of an image's sequence, such as "shot.%04d.exr". A '-' before the last
    /// digits counts as their sign. Empty if the name has no digit.
    static Path GetSpecifierFromFilename(const Path& name);
    /// Reads the last run of digits and '-'. Returns false if there is none.
    static bool GetFrameFromFilename(const String& name, int& frame);
    /// Installs the function that shows a path in a file browser. Without one, the explore commands
    /// do nothing. Call it before any command can run.
    static void SetExploreFolder(std::function<void(const Path&)> explore);

    /// For the commands that have a sub-menu, `data` is the chosen item as a `const char*`.
    bool ProcessCommand(const String& command, void* data) override;
    /// Learns "ImageFormat" from the images that units report. A pattern is added once a unit has
    /// reported such an image for each of its frames, and removed if a later image disproves it.
    String OnChildChange(const Job& unit, const String& name, const String& value) override;

    bool PreExecute() override;
    int CheckResult(int exitCode) override;
    /// Falls back to the scene's directory.
    Path DetermineStartDirectory() const override;

    /// Checks the file of each frame in each pattern of "ImageFormat": the frames of the sub-range
    /// if `subRange` is set and this is a unit, otherwise those of "Range". Returns the frames that
    /// failed, as a range string. It never deletes a file, because another job may own it.
    virtual String CheckExpectedFiles(int minimumSize, bool subRange);

protected:
    RenderJob();
    explicit RenderJob(std::unique_ptr<Distributor> distributor);

    Distributor& DoGetDistributor() override { return *m_Distributor; }

    /// Records an image that the renderer has named, and reports it to the master.
    void ProcessNewFilename(const Path& image);
    /// Does the same for the frame's image in each pattern of "ImageFormat".
    void ProcessNewFrame(int frame);

    /// True if the images are not numbered like the job's frames, so that their names cannot be
    /// predicted.
    virtual bool RenumbersFrames() const;
    /// Returns "CheckImages", and logs the decision.
    bool AllowCheckFiles() const;
    /// Checks the images in "ImageFileList".
    virtual bool CheckFiles(int minimumSize);
    /// A file passes if it is larger than the minimum. A failure is reported as "LastError", and the
    /// file is deleted if "DeleteBadImages" is set, so call this only for images of this unit.
    virtual bool DoCheckFile(const Path& file, int minimumSize);

    /// Returns the items of a list parameter's stored value, without their quotes.
    vector<Path> GetPaths(const char* listName) const;

private:
    enum class BadFile { Keep, Delete };

    /// Returns the patterns in "ImageFormat" that each frame must have an image for.
    vector<FramePattern> ImagePatterns() const;
    void InstallFonts() const;
    bool AddImageFormat(const Job& unit, const Path& image);
    bool RemoveDisprovedFormats(const Job& unit, const Path& image);
    /// Returns nothing if the pattern is already known, or if the image's name does not show for
    /// certain where the frame number is.
    std::optional<FramePattern> DetectPattern(const Job& unit, const Path& image) const;
    bool CheckFile(const Path& file, int minimumSize, BadFile action);
    /// Returns the viewer's program and arguments; empty if none is configured.
    vector<String> FindViewer(const char* parameter);

    const std::unique_ptr<Distributor> m_Distributor;
};

}
