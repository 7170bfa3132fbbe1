#include "modules/passes.h"

#include <zelk/filefinder.h>

#include "modules/scenefiles.h"

namespace plonix {
namespace {

constexpr const char* k_FrameReference = "$(Frame.Pad:4)";

/// Returns the files that a scene with the reference stands for, or else the scene.
set<Path> FilesOf(const Path& scene)
{
    Path pattern = scene;
    pattern.Replace(k_FrameReference, "????");
    set<Path> files;
    FileFinder file;
    for (bool found = pattern != scene && file.Find(pattern); found; found = file.Next())
        files.insert(file.Name());
    return files.empty() ? set<Path>{scene} : files;
}

}

Path PassJob::GetParameterPath(const char* parameter) const
{
    return FormatStringWithParameters("$(" + String(parameter) + ".Dequote)");
}

String PassJob::StartCommand(const char* parameter, Path& executable) const
{
    executable = GetParameterPath(parameter);
    return executable.Enquote();
}

std::shared_ptr<Product> PassProduct::Build(const ProductSection& section) const
{
    const std::shared_ptr<Product> product = section.NewProduct(identity);
    AddRows(*product, leadingRows);
    RepeatMerge::FillProduct(*product);
    AddRows(*product, trailingRows);
    ChangeRows(*product, changes);
    section.SetDefault(*product, p_Executable, executable);
    section.SetDefault(*product, p_MergeExecutable, mergeExecutable);
    return product;
}

void AutoDetectPasses(const UID&, const String& changed, OptionMap& values)
{
    if (!(changed %= p_Scene))
        return;

    // Other values can refer to parts of the path, such as "$(Scene.CutExtension)_b.mxi". Quotes would
    // end up within their names.
    const Path given = Path(values[p_Scene]).Dequote();
    values[p_Scene] = given;
    const set<Path> files = FilesOf(given);
    const Path& scene = *files.begin();
    values[p_Name] = SceneName(scene);
    // A typed reference can stand for scenes with gaps, such as every tenth frame. Their range stays.
    const auto sequence = SceneSequence::Find(scene,
                                              {.minimumDigits = 4,
                                               .maximumDigits = 4,
                                               .trimFromName = ".",
                                               .needsNeighbour = files.size() > 1});
    if (!sequence)
        return;

    sequence->Describe(values);
    // One scene can also show all frames, for example from different cameras.
    if (sequence->frames.first != sequence->frames.last)
        values[p_Scene] = sequence->ReplaceFrame([](int) { return k_FrameReference; });
}

}
