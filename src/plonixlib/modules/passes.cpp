#include "modules/passes.h"

#include "modules/scenefiles.h"

namespace plonix {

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

    const Path scene = values[p_Scene];
    values[p_Name] = SceneName(scene);
    if (const auto sequence = SceneSequence::Find(
            scene, {.minimumDigits = 4, .maximumDigits = 4, .trimFromName = "."}))
        sequence->Describe(values);
}

}
