#include <plonix/framenumbering.h>
#include <plonix/product.h>
#include <plonix/sequencedistributor.h>

#include "distributors/units.h"

namespace plonix {
namespace {

constexpr const char* k_RangeCountHandler = "Range Count";
constexpr const char* k_CustomRangeCountHandler = "Custom Range Count";
constexpr const char* k_UserRangeCountHandler = "User Range Count";
constexpr const char* k_OrRangeHandler = "Range if Paramter is Empty";
constexpr const char* k_ActualPacketSizeHandler = "Actual Packet Size";
constexpr const char* k_PacketSizeHandler = "Packet Size";

constexpr int k_ComputedParameter = k_AdvancedParameter | Parameter::NoInputDisplay;

constexpr ParameterRow k_SequenceRows[] = {
    {.name = "Distribution", .type = Parameter::Separator, .flags = Parameter::JobParameter},
    {.name = p_Range,
     .niceName = "Range To Process",
     .flags = Parameter::JobParameter,
     .help = "The range of items to process. Can use both '-' and ',' in combination to create a "
             "list of numbers."},
    {.name = p_RangeCount,
     .niceName = "Range Count",
     .type = Parameter::Int,
     .flags = Parameter::JobParameter | Parameter::NoInputDisplay,
     .help = "The number of items in the Range",
     .getHandler = k_RangeCountHandler},
    {.name = p_SubRange,
     .niceName = "Sub-Range of Work",
     .flags = k_UnitParameter | Parameter::Advanced,
     .help = "The sub-range of the work unit.",
     .getHandler = k_OrRangeHandler},
    {.name = p_PacketSize,
     .niceName = "Packet Size",
     .type = Parameter::Int,
     .flags = Parameter::JobParameter | Parameter::NoParentUpdate,
     .defaultValue = "1",
     .help = "The number of items to send to each Engine at a time",
     .setHandler = k_PacketSizeHandler},
    {.name = p_ActualPacketSize,
     .niceName = "Actual Packet Size",
     .type = Parameter::Int,
     .flags = k_ComputedParameter,
     .help = "The number of items in a specific work unit, something between 1 and the "
             "$(PacketSize)",
     .getHandler = k_ActualPacketSizeHandler},

    {.name = "Distribution Options",
     .type = Parameter::Separator,
     .flags = k_AdvancedParameter,
     .help = k_DistributionOptionsHelp},
    {.name = p_DistributeMode,
     .niceName = "Distribute Mode",
     .type = Parameter::Choice,
     .flags = k_AdvancedParameter,
     .defaultValue = "0",
     .help = "How the items will be distributed along the range:\n"
             "Default:\tUse the Master's default\n"
             "Forward:\tDistribute from low to high\n"
             "Reverse:\tDistribute from high to low\n"
             "Sample:\tDistribute sample the range, then fill in from low to high",
     .choices = {{"0", "Default"}, {"1", "Forward"}, {"2", "Reverse"}, {"3", "Sample"}}},
    {.name = p_CustomRange,
     .niceName = "Custom Range",
     .flags = k_AdvancedParameter,
     .help = "Allows you to give a customized range, not used for distribution. Framewatch and the "
             "View Sequence commands can use this to supply a customized range without affecting "
             "how the work units are distributed from the Job."},
    {.name = p_UserRange,
     .niceName = "User Range",
     .flags = k_ComputedParameter,
     .help = "A read-only parameter to get the Custom Range, if it is set, or the Range if not",
     .getHandler = k_OrRangeHandler},
    {.name = p_CustomRangeCount,
     .niceName = "Custom Range Count",
     .type = Parameter::Int,
     .flags = k_ComputedParameter,
     .help = "Count of items in the custom range",
     .getHandler = k_CustomRangeCountHandler},
    {.name = p_UserRangeCount,
     .niceName = "User Range Count",
     .type = Parameter::Int,
     .flags = k_ComputedParameter,
     .help = "Count of items in the custom range",
     .getHandler = k_UserRangeCountHandler},

    k_MasterDistributionOptionsRow,
    {.name = p_DistributeDefault,
     .niceName = "Distribute Mode",
     .type = Parameter::Choice,
     .flags = k_MasterOption,
     .defaultValue = "3",
     .help = "How the items will be distributed along the range:\n"
             "Forward:\tDistribute from low to high\n"
             "Reverse:\tDistribute from high to low\n"
             "Sample:\tDistribute sample the range, then fill in from low to high",
     .choices = {{"1", "Forward"}, {"2", "Reverse"}, {"3", "Sample"}}},
    k_PadChildNameRow,
};

String CountOfRange(const String& range)
{
    return String().AppendUnsigned(FrameSet::Parse(range).size());
}

String GetRangeCount(const PlonixObject& object, const String&)
{
    const auto* job = dynamic_cast<const Job*>(&object);
    const auto* sequence = job ? AsSequence(*job) : nullptr;
    if (!sequence)
        return {};
    if (!job->Parent())
        return String().AppendUnsigned(sequence->RangeCount());

    // The distributor of a unit has no frames.
    FrameSet frames = FrameSet::Parse(job->Get(p_Range));
    frames.KeepSteps(FrameNumbering::Of(*job).firstFrame, GetWholeFrameStep(*job));
    return String().AppendUnsigned(frames.size());
}

String GetCustomRangeCount(const PlonixObject& object, const String&)
{
    return CountOfRange(object.Get(p_CustomRange));
}

String GetValueOrRange(const PlonixObject& object, const String& name)
{
    String value = object.Get(name);
    if (value.Empty() && (name %= p_UserRange))
        value = object.Get(p_CustomRange);
    return value.Empty() ? object.Get(p_Range) : value;
}

String GetUserRangeCount(const PlonixObject& object, const String&)
{
    return CountOfRange(GetValueOrRange(object, p_CustomRange));
}

String GetActualPacketSize(const PlonixObject& object, const String&)
{
    const auto* job = dynamic_cast<const Job*>(&object);
    const Job::RawValuesScope raw;
    String subRange;
    if (!job || !job->GetParameter(p_SubRange, subRange))
        return {};

    const FrameRange frames = FrameRange::Parse(subRange);
    return String().AppendSigned(int64{frames.last} - frames.first + 1);
}

void SetPacketSize(PlonixObject& object, const String& name, const String& value)
{
    object.Set(name, value.Int() > 0 ? value : "1");
}

const bool k_SequenceHandlersInstalled = [] {
    Product::InstallGetHandler(k_RangeCountHandler, GetRangeCount);
    Product::InstallGetHandler(k_CustomRangeCountHandler, GetCustomRangeCount);
    Product::InstallGetHandler(k_UserRangeCountHandler, GetUserRangeCount);
    Product::InstallGetHandler(k_OrRangeHandler, GetValueOrRange);
    Product::InstallGetHandler(k_ActualPacketSizeHandler, GetActualPacketSize);
    Product::InstallSetHandler(k_PacketSizeHandler, SetPacketSize);
    return true;
}();

}

void SequenceDistributor::FillProduct(Product& product)
{
    AddRows(product, k_SequenceRows);
}

}
