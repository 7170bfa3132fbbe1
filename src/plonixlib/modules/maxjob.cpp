// The command lines of 3ds Max: for a packet of frames, and for the strips of a single frame.

#include <plonix/commandarguments.h>
#include <plonix/renderjob.h>
#include <plonix/slicedistributor.h>
#include <zelk/format.h>

#include "modules/max.h"

namespace plonix::maxmodule {
namespace {

class MaxJob : public RenderJob {
public:
    String CreateCommandLine(Path& executable) override
    {
        executable = FormatStringWithParameters("$(Executable.Dequote)");
        const bool copies = GetParameterOrOption(p_CopyLocally).Bool();
        const String scene =
            FormatCommand(copies ? "$(Scene.CopyLocally.Enquote)" : "$(Scene.Enquote)");
        const Path pathFile = copies && GetParameterOrOption(p_LocalPathFile).Bool()
            ? MakeLocalPathFile(*this)
            : Path(FormatStringWithParameters("$(PathFile)"));

        String line =
            executable.Enquote() + Options() + FormatCommand("[ -workPath:$(WorkPath.Enquote)]");
        if (!pathFile.Empty())
            line += " -pathFile:" + EnquoteArgument(pathFile);
        if (!line.Contains("-rfw:"))
            line += " -rfw:0";
        return (line + WorkOptions() + " -v:5 " + scene).Trim();
    }

protected:
    using RenderJob::RenderJob;

private:
    // Both results are empty or begin with a space.

    /// The options that all units of the job share.
    virtual String Options() const = 0;
    /// The options that select this unit's part of the job.
    virtual String WorkOptions() const = 0;
};

class MaxSequenceJob : public MaxJob {
public:
    /// Reads "Frame 12 assigned".
    void ProcessLine(const String& line) override
    {
        constexpr std::string_view k_Prefix = "Frame ";

        DetectErrorLine(line);
        const int prefix = line.Find(k_Prefix);
        if (prefix >= 0 && line.Find(" assigned", prefix + k_Prefix.size()) >= 0)
            ProcessNewFrame(line.Mid(prefix + k_Prefix.size()).Int());
    }

private:
    int NthFrame() const { return GetParameterString(p_NthFrame).Int(); }

    String Options() const override
    {
        const String options = FormatCommand("[ $(Extra)][ $(TimeLimits)]");
        return NthFrame() > 0 ? options + SFormat(" -nthFrame:%d", NthFrame()) : options;
    }

    String WorkOptions() const override
    {
        return FormatCommand("[ -start:$(SubRange.Start) -end:$(SubRange.End)]");
    }
};

class MaxSingleJob : public MaxJob {
public:
    MaxSingleJob() : MaxJob(std::make_unique<SliceDistributor>(this)) {}

private:
    String Options() const override { return FormatCommand(" $(Extra) $(TimeLimits)"); }

    String WorkOptions() const override
    {
        const auto& strips = static_cast<const SliceDistributor&>(GetDistributor());
        const int overlap = GetParameterString(p_Overlap).Int();
        return strips.IsStitch()
            ? SFormat(" -stitch:%d,%d", strips.Slices(), overlap)
            : SFormat(" -strip:%d,%d,%d", strips.Slices(), overlap, strips.Slice());
    }
};

}

std::shared_ptr<Job> CreateSequenceJob(const UID&)
{
    return std::make_shared<MaxSequenceJob>();
}

std::shared_ptr<Job> CreateSingleJob(const UID&)
{
    return std::make_shared<MaxSingleJob>();
}

}
