#include "imageloss.h"

#include <plonix/engine.h>
#include <plonix/jobfactory.h>
#include <plonix/localcopies.h>
#include <plonix/product.h>
#include <plonix/rendernames.h>
#include <zelk/tokenizer.h>

namespace plonix {
namespace {

/// The events whose commands can copy the images, or replace their directory with a link. Those that
/// follow the end of the job come too late.
constexpr const char* k_SavingEvents[] = {p_WorkAssignedEvt,    p_FirstWorkEvt,
                                          p_WorkStartedEvt,     p_WorkParameterChangedEvt,
                                          p_WorkPostExecuteEvt, p_WorkPostExecuteSuccessfulEvt,
                                          p_WorkFinishedEvt,    p_WorkFinishedSuccessfulEvt};

bool HasSavingCommand(const Job& work, const Engine& engine)
{
    return std::ranges::any_of(k_SavingEvents, [&](const char* event) {
        return !work.GetParameterString(event).Empty() || !engine.GetEventCommand(event).Empty();
    });
}

/// Returns whether a value of the job, its product or its worker's options refers to the directory.
bool RefersToLocalFolder(const Job& work)
{
    const Job::RawValuesScope raw;
    const auto refers = [&](const Parameter& parameter) {
        return work.GetParameterOrOption(parameter.GetName(), /*expand=*/false)
            .Contains(p_JobLocalFolder, /*exact=*/false);
    };
    const auto product = JobFactory::GetProduct(work.Type());
    return product && std::ranges::any_of(product->GetParams(), refers);
}

}

String DescribeImageLoss(const Job& work, const Engine& engine)
{
    vector<Path> images;
    for (const Path image : StringTokenizer(work.Get(p_ImageFileList), ' ').GetAll())
        images.push_back(image.Dequote());
    const bool isChecked = work.Status() == JobStatus::Complete && !images.empty()
        && work.GetParameterOrOption(p_TranslateSceneContents).Bool()
        && work.GetParameterOrOption(p_CheckImages).Bool() && !HasSavingCommand(work, engine)
        && !RefersToLocalFolder(work);
    if (!isChecked)
        return {};

    if (const Path misnamed = localcopies::FindNamedAfterCopy(work, images); !misnamed.Empty()) {
        return "The image '" + misnamed
            + "' is named after a directory of the scene's translated copy. Let the scene "
              "count its directories from the end, or turn off \"Translate Scene Contents\".";
    }
    if (!std::ranges::all_of(images, localcopies::Contains))
        return {};
    return "The image '" + work.Get(p_ImageFile)
        + "' would be deleted with the translated copy of the scene. Turn off \"Translate Scene "
          "Contents\", or write to another directory, or turn off \"Check Rendered Files\" if your "
          "renderer's script copies the images.";
}

}
