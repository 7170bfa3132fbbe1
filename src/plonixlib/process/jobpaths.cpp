#include <plonix/jobpaths.h>

#include <plonix/framepattern.h>
#include <plonix/job.h>
#include <plonix/processnames.h>
#include <plonix/rendernames.h>
#include <zelk/tokenizer.h>

namespace plonix {
namespace {

Path ReadDirectory(const Job& job, const char* parameter)
{
    const Path directory = Path(job.GetParameterString(parameter)).Dequote();
    // "~" and references can stand for something else on the worker.
    const bool isKnown =
        directory.IsAbsolute() && !directory.StartsWith("~") && !directory.Contains("$(");
    return isKnown ? directory : Path();
}

Path Complete(const Path& name, const Path& directory)
{
    if (name.Empty() || name.IsAbsolute() || directory.Empty())
        return name.TranslateToLocal();
    return (directory / name.MakeSlashesLocal()).TranslateToLocal();
}

}

Path GetLocalScene(const Job& job)
{
    return Complete(Path(job.Get(p_Scene)).Dequote(), ReadDirectory(job, p_StartDirectory));
}

vector<ImageFormat> SplitImageFormats(const String& value, const Job& job)
{
    const bool hasImageDirectory = !job.GetParameterString(p_ImageDir).Empty();
    const Path directory =
        FramePattern::Escape(ReadDirectory(job, hasImageDirectory ? p_ImageDir : p_StartDirectory));

    vector<ImageFormat> formats;
    set<String> names, padded;
    for (String& entry : StringTokenizer(value, ';').GetAll()) {
        const Path path = Path(entry.Trim()).Dequote();
        const Path local = Complete(path, directory);
        const String name = local.MakeAbsolute();
        if (path.Empty() || !names.insert(name).second)
            continue;
        formats.emplace_back(path, local);
        if (const String unpadded = Unpadded(local); unpadded != name)
            padded.insert(unpadded);
    }
    std::erase_if(formats, [&](const ImageFormat& each) {
        return padded.contains(each.local.MakeAbsolute());
    });
    return formats;
}

String Unpadded(const Path& format)
{
    return FramePattern(format.MakeAbsolute()).ReplaceConversion([](int) { return "%d"; });
}

}
