#include <plonix/product.h>
#include <plonix/repeatmergedistributor.h>

#include "distributors/units.h"

namespace plonix::RepeatMerge {
namespace {

constexpr const char* k_FrameHandler = "Repeat + Merge Frame";
constexpr const char* k_ModeHandler = "Repeat + Merge Mode";
constexpr const char* k_SingleFrameNumber = "-2147483648";
constexpr const char* k_SingleFrameName = "single frame";

constexpr ParameterRow k_RepeatRows[] = {
    {.name = "Repeat settings",
     .type = Parameter::Separator,
     .flags = k_AdvancedParameter,
     .help = "Settings that determine the repetitions and merge options"},
    {.name = p_Range,
     .niceName = "Range To Process",
     .flags = Parameter::JobParameter,
     .help =
         "The animation range of items to process. You can use both '-' and ',' in combination "
         "to create a list of numbers. This can be blank for a single image. With a range, "
         "\"Output\", and the scene or the render overrides, need a reference to the frame, such "
         "as $(Frame.Pad:4)."},
    {.name = p_Frame,
     .niceName = "Frame",
     .type = Parameter::Int,
     .flags = k_UnitParameter | Parameter::Advanced,
     .help = "The frame number for this work",
     .getHandler = k_FrameHandler,
     .setHandler = k_FrameHandler},
    {.name = p_Repeat,
     .niceName = "Repeat",
     .type = Parameter::Uint,
     .flags = Parameter::JobParameter | Parameter::Required | Parameter::NoParentUpdate,
     .defaultValue = "1",
     .help = "The number of times to repeat each image on with different seed values for merging."},
    {.name = p_Mode,
     .niceName = "Distribution Mode",
     .type = Parameter::Choice,
     .flags = k_AdvancedParameter | Parameter::NoParentUpdate,
     .defaultValue = "1",
     .help = "Set if you want to distribute each repeptition of a frame before moving to the next "
             "frame, or if you want to distribute one pass on every frame before starting to "
             "repeat frames. If the range is a single frame or if the repeititions value is 1, the "
             "mode will not matter.",
     .choices = {{"0", "Dispatch all repetitions from each frame"},
                 {"1", "Disptach every frame once then repeat"}},
     .setHandler = k_ModeHandler},
    {.name = p_WorkType,
     .niceName = "Work Type",
     .type = Parameter::Choice,
     .flags = k_UnitParameter | Parameter::Advanced,
     .help = "The type of work object this is (render/merge)",
     .choices = {{"0", "Parent Job"}, {"1", "Render Work"}, {"2", "Merge Work"}}},
    {.name = p_Seed,
     .niceName = "Seed",
     .type = Parameter::Uint,
     .flags = k_UnitParameter | Parameter::Advanced,
     .help = "Tags the output of the renderer to allow you to manually merge multiple repetitions "
             "of the same image to achieve a higher quality final image."},

    {.name = "Master Distribution Options",
     .type = Parameter::Separator,
     .flags = k_MasterOption,
     .help = "Configure details about how the distribution of this type of job is managed on the "
             "Master"},
    {.name = p_MaxSeed,
     .niceName = "Max Seed Value",
     .type = Parameter::Uint,
     .flags = k_MasterOption,
     .help = "This sets the maximum seed value allowed for the render jobs. Once this many jobs "
             "have been distributed, the seed will wrap back to 0. (A value of 0 will let it wrap "
             "all the way through 32 bit unsigned integer size (4,294,967,295)"},
    {.name = p_SeedInc,
     .niceName = "Seed Increment",
     .type = Parameter::Uint,
     .flags = k_MasterOption,
     .help = "This sets how much the seed moves with each new work unit. "},
    k_PadChildNameRow,
    {.name = p_LogMergeStatus,
     .niceName = "Log Merge Status",
     .type = Parameter::Bool,
     .flags = k_MasterOption,
     .defaultValue = k_No,
     .help = "When on, the Master will keep a log of the status of any available merge files for "
             "every job of this type."},
};

String GetFrame(const PlonixObject& object, const String& name)
{
    const String frame = object.Get(name);
    return frame == k_SingleFrameNumber ? k_SingleFrameName : frame;
}

void SetFrame(PlonixObject& object, const String& name, const String& value)
{
    const bool single = (value %= k_SingleFrameName) || (value %= "single");
    object.Set(name, single ? k_SingleFrameNumber : value);
}

void SetMode(PlonixObject& object, const String& name, const String& value)
{
    if (object.Get(name) == value)
        return;

    object.Set(name, value);
    auto* job = dynamic_cast<plonix::Job*>(&object);
    if (auto* distributor = job ? dynamic_cast<Distributor*>(&job->GetDistributor()) : nullptr)
        distributor->RestartFrameOrder();
}

const bool k_RepeatHandlersInstalled = [] {
    Product::InstallGetHandler(k_FrameHandler, GetFrame);
    Product::InstallSetHandler(k_FrameHandler, SetFrame);
    Product::InstallSetHandler(k_ModeHandler, SetMode);
    return true;
}();

}

void Distributor::FillProduct(Product& product)
{
    AddRows(product, k_RepeatRows);
}

}
