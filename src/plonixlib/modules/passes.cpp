#include "modules/passes.h"

#include <zelk/filefinder.h>

#include "modules/scenefiles.h"

namespace plonix {
namespace {

constexpr const char* k_FrameReference = "$(Frame.Pad:4)";
/// With a reference to the frame, one scene can show all frames, for example from different cameras.
constexpr const char* k_Options[] = {"Extra", "Settings", "RenderCommand"};

/// Returns the lowest of the files that a scene with the reference stands for, or else the scene.
Path FirstFileOf(const Path& scene)
{
    Path pattern = scene;
    pattern.Replace(k_FrameReference, "????");
    if (pattern == scene)
        return scene;

    Path first;
    FileFinder file;
    for (bool found = file.Find(pattern); found; found = file.Next()) {
        if (first.Empty() || file.Name() < first)
            first = file.Name();
    }
    return first.Empty() ? scene : first;
}

bool OptionsDependOnFrame(const OptionMap& values)
{
    return std::ranges::any_of(k_Options, [&](const char* name) {
        const auto option = values.find(name);
        return option != values.end() && option->second.Contains("$(Frame", /*exact=*/false);
    });
}

std::optional<SceneSequence> FindScenes(const Path& scene, bool needsNeighbour)
{
    return SceneSequence::Find(scene,
                               {.minimumDigits = 4,
                                .maximumDigits = 4,
                                .trimFromName = ".",
                                .needsNeighbour = needsNeighbour});
}

/// Names the only file of a numbered scene again, once its options can tell the frames apart.
void KeepSceneForAllFrames(OptionMap& values)
{
    if (!OptionsDependOnFrame(values))
        return;
    const Path scene = FirstFileOf(values[p_Scene]);
    if (!FindScenes(scene, /*needsNeighbour=*/true))
        values[p_Scene] = scene;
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
    if (std::ranges::any_of(k_Options, [&](const char* name) { return changed %= name; }))
        return KeepSceneForAllFrames(values);
    if (!(changed %= p_Scene))
        return;

    // Other values can refer to parts of the path, such as "$(Scene.CutExtension)_b.mxi". Quotes would
    // end up within their names.
    const Path given = Path(values[p_Scene]).Dequote();
    values[p_Scene] = given;
    const Path scene = FirstFileOf(given);
    values[p_Name] = SceneName(scene);
    // A corrected scene can be alone in its directory. With the range of the previous job, it would
    // also be rendered into the images of other frames.
    const bool canBeAlone = scene == given && !OptionsDependOnFrame(values);
    const auto sequence = FindScenes(scene, /*needsNeighbour=*/!canBeAlone);
    if (!sequence)
        return;

    sequence->Describe(values);
    values[p_Scene] = sequence->ReplaceFrame([](int) { return k_FrameReference; });
}

}
