#include <plonix/commandarguments.h>
#include <plonix/jobfactory.h>
#include <plonix/processjob.h>
#include <plonix/product.h>
#include <zelk/calltrace.h>
#include <zelk/file.h>
#include <zelk/log.h>
#include <zelk/process.h>

namespace plonix {

namespace {

String ReplaceProgram(const String& commandLine, const Path& named, const Path& found)
{
    return found.Enquote() + ' ' + commandLine.Mid(named.Enquote().Length()).TrimLeft();
}

String DefaultOf(const Product& product, const char* name)
{
    const Parameter* parameter = product.FindParam(name);
    return parameter ? parameter->GetDefault() : String();
}

vector<String> DefaultListOf(const Product& product, const char* name)
{
    const Parameter* parameter = product.FindParam(name);
    return parameter ? parameter->List_Unpack(parameter->GetDefault()) : vector<String>();
}

}

String ProcessJob::CreateRealCommandLine()
{
    _CallEntry here;

    Path named;
    const String commandLine = CreateCommandLine(named);
    if (File::Exists(named))
        return commandLine;

    if (Path found = named; !named.Empty() && Process::FindExecutableInPATH(found)) {
        LogInfo("Found executable '" + named + "' in PATH: " + found);
        return ReplaceProgram(commandLine, named, found);
    }

    const Path latest = GetLatestExecutable();
    if (latest.Empty())
        return commandLine;
    LogInfo("Found exectuable '" + named + "' from Product latest executable: " + latest);
    return ReplaceProgram(commandLine, named, latest);
}

String ProcessJob::FormatCommand(const String& text) const
{
    return ExpandCommand(text,
                         [this](const String& part) { return FormatStringWithParameters(part); });
}

String ProcessJob::FormatCommandOf(const String& parameter) const
{
    // The value of a reference is expanded once more before it is inserted.
    return ExpandCommand(GetParameterOrOption(parameter, /*expand=*/false),
                         [this](const String& text) {
                             return FormatStringWithParameters(FormatStringWithParameters(text));
                         });
}

String ProcessJob::GetLatestExecutable()
{
    const auto product = JobFactory::GetProduct(Type());
    if (!product)
        return {};

    Path program = DefaultOf(*product, p_FindExecutableLinuxBinary);
    if (program.Empty())
        program = DefaultOf(*product, p_Executable);
    const Path found =
        FindLatestExecutable(DefaultListOf(*product, p_FindExecutableLinuxRoots),
                             DefaultListOf(*product, p_FindExecutableLinuxBases), program);

    LogInfo(found.Empty() ? product->Name() + " did not find a latest executable."
                          : product->Name() + " found latest executable: " + found);
    return found;
}

Path ProcessJob::DetermineStartDirectory() const
{
    const Path named = Path(GetParameterOrOption(p_StartDirectory)).Dequote();
    return File::Exists(named) && !File::IsDirectory(named) ? named.Branch() : named;
}

}
