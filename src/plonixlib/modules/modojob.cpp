#include "modules/modojob.h"

#include <zelk/calltrace.h>
#include <zelk/filestream.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/process.h>

#include "modules/slices.h"

namespace plonix {
namespace {

/// Returns the command that runs one of the scripts in "Utilities".
String ModoScriptCommand(const char* script, const String& arguments)
{
    return '@' + (File::GetAppDir() / "Utilities" / script).Enquote() + ' ' + arguments;
}

/// The echo makes the captured output show which command caused which messages.
void SendModoCommand(OutStream& channel, const String& command)
{
    channel.PutLine(ModoScriptCommand("ModoEvalEcho.pl", command));
    channel.PutLine(command);
    LogInfo("modo: " + command);
}

/// A line break in one of these would end its command and begin another one.
void RefuseLineBreaks(const Job& unit)
{
    for (const char* name : {p_Scene, p_RenderOutputPath, p_PassGroup, p_SliceName}) {
        if (unit.GetParameterString(name).ContainsOneOf("\r\n"))
            Exception::Throw("Modo", "CreateCommandLine", Err::BadArgument,
                             SFormat("\"%s\" contains a line break", name));
    }
}

/// Returns no commands if the file cannot be read.
vector<String> ReadModoCommands(const Path& path)
{
    LogInfo("Loading Modo commands from: " + path);
    try {
        vector<String> commands;
        for (InFile file(path); !file.EndOfFile();)
            commands.push_back(file.Line());
        return commands;
    } catch (const Exception&) {
        LogWarning("Falling back to default Modo render commands because of last exception");
        return {};
    }
}

/// `request` is the path of a file of commands, or a list of commands.
vector<String> CustomModoCommands(const String& request)
{
    if (request.Empty())
        return {};
    if (File::Exists(request))
        return ReadModoCommands(request);

    LogInfo("Job requested custom render commands: " + request);
    return StringToStrings(request);
}

/// Ends the path with the kind of separator that it already uses.
Path WithTrailingSeparator(const Path& directory)
{
    if (directory.DenotesFolder())
        return directory;
    return directory + (directory.Contains("\\") ? '\\' : '/');
}

class ModoJob : public RenderJob {
public:
    ModoJob() = default;
    explicit ModoJob(std::unique_ptr<Distributor> distributor) : RenderJob(std::move(distributor))
    {
    }

    String CreateCommandLine(Path& executable) override
    {
        RefuseLineBreaks(*this);
        executable = FormatStringWithParameters("$(Executable.Dequote)");
        return executable.Enquote() + " -dbon:noconfig";
    }

    /// Sends all commands without waiting for replies. The last one ends the renderer.
    void OnProcessSpawned() override
    {
        _CallEntry here;

        OutStream channel(/*bufferSize=*/-1, /*binaryString=*/false, /*flushAtEOL=*/true);
        channel.Attach(GetProcess()->InputPipe());
        for (const String& command : SetupCommands())
            SendModoCommand(channel, command);
        SendModoCommand(channel, SelectWorkCommand());
        for (const String& command : RenderCommands())
            SendModoCommand(channel, FormatStringWithParameters(command));
        SendModoCommand(channel, "app.quit");
    }

private:
    /// Returns the command that tells the renderer about this unit's part of the job.
    virtual String SelectWorkCommand() const = 0;
    /// The result is not expanded yet.
    virtual vector<String> DefaultRenderCommands() const = 0;

    vector<String> SetupCommands() const
    {
        vector<String> commands = {
            "log.toConsole true",
            "log.toConsoleRolling true",
            FormatStringWithParameters("scene.open {$(Scene.Dequote)}"),
            FormatStringWithParameters("pref.value render.threads $(CPUs)"),
        };
        const Path output = FormatStringWithParameters("$(RenderOutputPath.Dequote)");
        if (!output.Empty())
            commands.push_back("@ChangeRenderOutputPaths.pl "
                               + WithTrailingSeparator(output).Enquote());
        if (const String extra = FormatStringWithParameters("$(Extra)"); !extra.Empty())
            commands.push_back(extra);
        return commands;
    }

    vector<String> RenderCommands() const
    {
        const vector<String> custom = CustomModoCommands(GetParameterOrOption(p_RenderCommands));
        if (!custom.empty())
            return custom;

        LogInfo("Using default Modo render commands");
        return DefaultRenderCommands();
    }
};

class ModoSequenceJob : public ModoJob {
    String SelectWorkCommand() const override
    {
        return FormatStringWithParameters(
            "@ChangeRenderFrameRange.pl $(SubRange.Start) $(SubRange.End)");
    }

    vector<String> DefaultRenderCommands() const override
    {
        return {"render.animation {*}[ group:{$(PassGroup)}]"};
    }
};

// Slices are measured in fractions of the image, from its top left corner.

String ModoSliceStart(const Job&, SliceParameters::Axis, GridPosition position)
{
    return SFormat("%g", static_cast<double>(position.index) / position.count);
}

String ModoSliceEnd(const Job& job, SliceParameters::Axis, GridPosition position)
{
    const double overlap = job.GetParameterString(p_Overlap).Float64();
    const double end = (position.index + 1.0) / position.count + overlap;
    return SFormat("%g", position.IsLast() ? 1.0 : std::min(end, 1.0));
}

constexpr SliceParameters::Pair k_ModoSlicePairs[] = {
    {"SliceStart", ModoSliceStart},
    {"SliceEnd", ModoSliceEnd},
};

constexpr SliceParameters k_ModoSliceParameters = {
    .imageName = p_SliceName,
    .pairs = k_ModoSlicePairs,
    .area = "$(SliceStart) - $(SliceEnd)",
};

class ModoSingleJob : public SlicedJob<ModoJob> {
public:
    ModoSingleJob() : SlicedJob(k_ModoSliceParameters) {}

private:
    String SelectWorkCommand() const override
    {
        Path name = FormatStringWithParameters("$(SliceName)");
        if (name.Empty())
            name = FormatStringWithParameters("Slice-$(Slice)");
        return ModoScriptCommand("ModoSliceFilename.pl", name.Enquote());
    }

    vector<String> DefaultRenderCommands() const override
    {
        return {
            "select.item Render",
            "item.channel polyRender$region true",
            "item.channel polyRender$regX0 $(SliceStart.X)",
            "item.channel polyRender$regY0 $(SliceStart.Y)",
            "item.channel polyRender$regX1 $(SliceEnd.X)",
            "item.channel polyRender$regY1 $(SliceEnd.Y)",
            "render.visible {*}[ group:{$(PassGroup)}]",
        };
    }
};

}

std::shared_ptr<Job> CreateModoSequenceJob(const UID&)
{
    return std::make_shared<ModoSequenceJob>();
}

std::shared_ptr<Job> CreateModoSingleJob(const UID&)
{
    return std::make_shared<ModoSingleJob>();
}

}
