#pragma once

#include <plonix/mergenames.h>
#include <plonix/renderjob.h>
#include <plonix/repeatmergedistributor.h>
#include <zelk/lock.h>
#include <zelk/trigger.h>

namespace plonix {

struct FileReceivedEvt;

}

namespace plonix::RepeatMerge {

/// Appends the parameters of the distributor, of a render job and of the merge.
void FillProduct(Product& product);

/// A job whose renderer refines an image by merging repeated renders.
///
/// A render writes a partial image and shares it. A merge fetches the inputs that lie on other
/// engines, and then runs the merge program. A job class supplies the two command lines.
///
/// As thread-safe as ProcessJob.
class Job : public RenderJob {
public:
    using RenderJob::IsFinished;
    using RenderJob::StatusAsString;

    bool IsFinished(int status) const override;
    String StatusAsString(int status) const override;
    void SetFinished() override;
    bool GetParameter(const String& name, String& value) const override;
    /// Refuses to change "Repeat" once a render has begun.
    bool SetParameter(const String& name, const String& value) override;
    bool ProcessCommand(const String& command, void* data) override;

    int Execute() override;
    /// Keeps the partial image as it was before the renderer was killed.
    void Interrupt(int status) override;

    bool PreExecute() override;
    String CreateCommandLine(Path& executable) override;
    String GetLatestExecutable() override;
    void OnProcessSpawned() override;
    /// Shares an image that will be merged.
    void OnProcessEnded() override;

    /// Returns the path under which this unit keeps an output that will be merged.
    Path GetRealPath(const Path& output) const;

protected:
    Job();

    /// Only the unit that writes a frame's final image has one.
    ExpectedFrames GetOwnFrames() const override;

    /// Both are like CreateCommandLine. The program must write "$(RealOutput)".
    virtual String CreateRenderCommand(Path& executable) = 0;
    virtual String CreateMergeCommand(Path& executable) = 0;
    /// Includes the dot.
    virtual String GetOutputExtension() const = 0;
    virtual String GetLatestRenderExecutable() { return {}; }
    virtual String GetLatestMergeExecutable() { return {}; }

    bool IsMerge() const;
    /// True for the last merge of a frame that has only one image.
    bool HasSingleInput() const;
    /// True if the output is an input of a later merge. Valid from CreateCommandLine on.
    bool WillBeMerged() const { return m_Unit.Lock()->willBeMerged; }

private:
    struct UnitState {
        Path realOutput; // fixed when the command line is made
        Path leftFile; // the inputs of a merge, once PreExecute has found or fetched them
        Path rightFile;
        bool willBeMerged = false;
        bool spawned = false;
        bool ended = false; // so Interrupt leaves the image in its place
        bool stoppedForMerge = false;
        int interruptStatus = 0; // 0 unless it was interrupted for another reason
    };

    Path ComputeRealOutput(bool willBeMerged) const;
    int KeepSingleImage();
    /// Returns an empty path on failure.
    Path FindInput(const char* engine, const char* file);
    Path DownloadInput(const UID& engine, const UID& share);
    Path TakeDownload(const FileReceivedEvt& download);
    /// Like ConfirmStored. Called once, when the program has ended.
    bool ConfirmOutputStored();
    /// Reports an image that is missing or too small.
    bool CheckOutput(const UnitState& unit);
    void ShareOutput(const Path& output);
    void WriteMergeLog(const String& text);

    Guarded<UnitState> m_Unit;
    Trigger m_DownloadEnded;
    /// Keeps the end of the work from looking for the image while Interrupt has moved it away. Taken
    /// before any other lock.
    CommonMutex<> m_EndOfWork;
};

}
