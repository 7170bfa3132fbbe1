#pragma once

#include <functional>

#include <plonix/frameset.h>
#include <plonix/processjob.h>
#include <plonix/rendernames.h>

namespace plonix {

struct ExpectedFrames;
class FramePattern;

/// A job whose units run a renderer. It installs the scene's fonts, learns the names of the images
/// from the renderer's output, and fails a unit whose images are missing or too small.
///
/// "ImageFormat" holds the patterns of these names. Those that a user has typed are always demanded.
/// The others were learned from complete units. They are demanded only from units that name no image,
/// because the names can change while the job runs.
///
/// A job class supplies CreateCommandLine, and calls ProcessNewFilename from ProcessLine. Its units
/// are packets of frames unless it passes another distributor to the constructor.
///
/// As thread-safe as ProcessJob.
class RenderJob : public ProcessJob {
public:
    enum class SequenceRows { Omit, Include };

    ~RenderJob() override;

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
    /// Takes over the learned patterns too, which no product describes.
    void UpdateFromParent(const Job& parent) override;
    /// Also accepts "ReportedImageFormats", which no product describes.
    bool SetParameter(const String& name, const String& value) override;
    /// Adds the pattern of an image to "ReportedImageFormats" as soon as a unit has reported it.
    String OnChildChange(const Job& unit, const String& name, const String& value) override;

    /// Learns "ImageFormat" from a unit that has completed, and compares how many images the units have
    /// named. Call it before the distributor gets the result, and for a unit that was given up too.
    ///
    /// Returns the frames that have to be rendered again. Those of earlier units become pending.
    [[nodiscard]] FrameSet ReviewCompletedUnit(const Job& unit);

    /// Returns true if a unit that has failed need not be rendered again, because its frames had finished
    /// before ReviewCompletedUnit doubted them.
    [[nodiscard]] bool CanGiveUp(const Job& failedUnit);

    /// Also fails a unit if the data of an image was lost after its renderer had written it.
    int Execute() override;
    bool PreExecute() override;
    int CheckResult(int exitCode) override;
    /// Falls back to the scene's directory.
    Path DetermineStartDirectory() const override;

    /// Checks that each frame of this unit or job has its images. A whole job's frame needs an image of
    /// only one learned pattern. Returns the frames that failed, as a range string.
    ///
    /// A unit that has named no image reports those that it finds, because its renderer has skipped them.
    /// With "DeleteBadImages", a unit also deletes the files that are too short, because many renderers
    /// skip frames whose files exist.
    virtual String CheckExpectedFiles(int minimumSize);

protected:
    RenderJob();
    explicit RenderJob(std::unique_ptr<Distributor> distributor);

    Distributor& DoGetDistributor() override { return *m_Distributor; }

    /// Records an image that the renderer has named, and reports it to the master.
    void ProcessNewFilename(const Path& image);
    /// Does the same for the frame's image in each pattern that a user has typed.
    void ProcessNewFrame(int frame);
    /// Whether a user has typed any patterns.
    bool HasTypedFormats() const;

    /// Returns the files that this unit or job must have written. A unit that renders a part of an
    /// image, which is merged later, has none.
    virtual ExpectedFrames GetOwnFrames() const;
    /// Returns "CheckImages", and logs the decision.
    bool AllowCheckFiles() const;
    /// Checks the images in "ImageFileList".
    virtual bool CheckFiles(int minimumSize);
    /// A file passes if it is larger than the minimum. A failure is reported as "LastError", and the
    /// file is deleted if "DeleteBadImages" is set, so call this only for images of this unit.
    virtual bool DoCheckFile(const Path& file, int minimumSize);
    /// True if the unit was interrupted, unless an error in the output was the cause.
    bool IsStopped() const;
    /// Waits until the image is stored. Returns false if some of its data was lost. That is reported and
    /// deleted like an image that is too small, but only once: the next call returns true.
    bool ConfirmStored(const Path& image);

private:
    enum class BadFile { Keep, Delete };

    void InstallFonts() const;
    /// Where images are whose names are relative.
    Path GetImageDirectory() const;
    /// Returns lists of patterns. Each frame must have an image of one pattern from each list.
    vector<vector<FramePattern>> GetDemandedFormats(const FrameSet& numbers) const;
    /// Returns the images that this unit has named, and those that it must have if they exist.
    set<Path> ListImages() const;
    /// Adds the patterns to "ImageFormat" that it lacks.
    void AddLearnedFormats(const vector<FramePattern>& patterns, const FrameSet& numbers);
    /// Adds the image's pattern to "ReportedImageFormats". Returns false if that has one already.
    bool AddReportedFormat(const Job& unit, const Path& image);
    bool CheckFile(const Path& file, int minimumSize, BadFile action);
    /// Returns the program and the arguments of a viewer's command line, which can be empty.
    vector<String> FindViewer(const String& viewer);

    const std::unique_ptr<Distributor> m_Distributor;
};

}
