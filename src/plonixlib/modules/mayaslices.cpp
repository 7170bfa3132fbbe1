// Renders a region of one Maya image in slices, which are measured in pixels.

#include <plonix/parameterrows.h>
#include <plonix/product.h>
#include <zelk/format.h>

#include "modules/mayajob.h"

namespace plonix {
namespace {

constexpr const char* get_MayaImageSize = "Maya::ImageSize";
constexpr const char* set_MayaSliceImage = "Maya::Slice Image";

/// The region along one axis.
struct RegionExtent {
    RegionExtent(const PlonixObject& object, SliceParameters::Axis axis)
    {
        const vector<int> edges = ReadFields(object, p_RenderRegion, 4); // left, bottom, right, top
        origin = edges[axis];
        length = edges[axis + 2] - origin;
    }

    int64 origin;
    int64 length;
};

/// One slice along one axis. The last slice has no overlap, and takes the pixels that remain when
/// the region does not divide evenly.
class RegionSlice {
public:
    RegionSlice(const Job& job, SliceParameters::Axis axis, GridPosition position)
        : m_Region(job, axis),
          m_Position(position),
          m_Overlap(job.GetParameterString(p_Overlap).Int())
    {
    }

    int64 Start() const { return m_Region.origin + Offset(); }
    int64 End() const { return m_Region.origin + std::min(m_Region.length, Offset() + Size()); }
    int64 Size() const
    {
        return m_Position.IsLast() ? m_Region.length - Offset() : Pitch() + m_Overlap;
    }

    float StartPercent() const { return Ratio(m_Position.index, m_Position.count); }
    float SizePercent() const { return Ratio(Size(), m_Region.length); }
    float EndPercent() const
    {
        const int64 end = (m_Position.index + int64{1}) * m_Region.length / m_Position.count;
        return Ratio(std::min(m_Region.length, end + m_Overlap), m_Region.length);
    }

private:
    /// The whole of an empty region is still 1.
    static float Ratio(int64 part, int64 whole)
    {
        return part == whole ? 1 : static_cast<float>(part) / static_cast<float>(whole);
    }

    int64 Pitch() const { return m_Region.length / m_Position.count; }
    int64 Offset() const { return Pitch() * m_Position.index; }

    RegionExtent m_Region;
    GridPosition m_Position;
    int m_Overlap;
};

template <int64 (RegionSlice::*measure)() const>
String InPixels(const Job& job, SliceParameters::Axis axis, GridPosition position)
{
    return String().AppendSigned((RegionSlice(job, axis, position).*measure)());
}

template <float (RegionSlice::*measure)() const>
String AsFraction(const Job& job, SliceParameters::Axis axis, GridPosition position)
{
    return SFormat("%g", (RegionSlice(job, axis, position).*measure)());
}

constexpr SliceParameters::Pair k_RegionPairs[] = {
    {"RegionStartPercent", AsFraction<&RegionSlice::StartPercent>},
    {"RegionEndPercent", AsFraction<&RegionSlice::EndPercent>},
    {"RegionSizePercent", AsFraction<&RegionSlice::SizePercent>},
    {"RegionStart", InPixels<&RegionSlice::Start>},
    {"RegionEnd", InPixels<&RegionSlice::End>},
    {"RegionSize", InPixels<&RegionSlice::Size>},
};

constexpr SliceParameters k_RegionParameters = {
    .imageName = p_RegionName,
    .pairs = k_RegionPairs,
    .area = "$(RegionStart) - $(RegionEnd)",
};

String ImageSizeHandler(const PlonixObject& object, const String& name)
{
    const auto length = [&](SliceParameters::Axis axis) {
        return String().AppendSigned(RegionExtent(object, axis).length);
    };
    return AssemblePair(object, name, length(SliceParameters::k_Horizontal),
                        length(SliceParameters::k_Vertical));
}

const bool k_MayaSliceHandlersInstalled = [] {
    Product::InstallSetHandler(set_MayaSliceImage, SliceImageHandler);
    Product::InstallGetHandler(get_MayaImageSize, ImageSizeHandler);
    return true;
}();

constexpr int k_RegionInput =
    Parameter::Required | Parameter::JobParameter | Parameter::NoParentUpdate;

constexpr ParameterRow k_RegionRows[] = {
    {.name = "Image Splitting",
     .type = Parameter::Separator,
     .flags = Parameter::JobParameter | Parameter::NoInputDisplay,
     .help = "Settings for splitting one image across several machines."},
    {.name = p_RenderRegion,
     .niceName = "Render Image Region",
     .type = Parameter::Multi,
     .flags = k_RegionInput,
     .help = "The region of the image to render, in pixels. A full frame is 0, 0, width, height.",
     .fields = {"Left", "Bottom", "Right", "Top"},
     .settings = {{Setting::Separator, " "}}},
    {.name = "ImageSize",
     .niceName = "Image Size",
     .type = Parameter::Multi,
     .flags = Parameter::NoInputDisplay,
     .help = "An alternate way to get the region width and height.",
     .getHandler = get_MayaImageSize},
};

constexpr ParameterRow k_RegionSliceRows[] = {
    {.name = p_RegionName,
     .niceName = "Region Image Name",
     .flags = k_RegionInput,
     .defaultValue = "Slice_$(RegionStart.X)-$(RegionStart.Y)",
     .help = k_SliceNameHelp},
    SlicePairRow("RegionStart", "Region Start", k_PointFields,
                 "The first pixel of this slice (Read only)"),
    SlicePairRow("RegionEnd", "Region End", k_PointFields,
                 "The pixel at which this slice ends (Read only)"),
    SlicePairRow("RegionSize", "Region Size", k_SizeFields,
                 "The size of this slice in pixels (Read only)"),
    SlicePairRow("RegionStartPercent", "Region Start Percent", k_PointFields,
                 "The start of this slice as a fraction of the region (Read only)"),
    SlicePairRow("RegionEndPercent", "Region End Percent", k_PointFields,
                 "The end of this slice as a fraction of the region (Read only)"),
    SlicePairRow("RegionSizePercent", "Region Size Percent", k_SizeFields,
                 "The size of this slice as a fraction of the region (Read only)"),
    {.name = p_Overlap,
     .niceName = "Slice Overlap",
     .type = Parameter::Int,
     .flags = k_RegionInput,
     .defaultValue = "50",
     .help = "The number of pixels by which slices overlap, to reduce artifacts at their edges."},
    k_CompositeCommandRow,
};

}

std::shared_ptr<Job> CreateMayaSingleJob(const UID&)
{
    return std::make_shared<SlicedJob<MayaJob>>(k_RegionParameters);
}

void AddMayaSliceRows(Product& product)
{
    AddRows(product, k_RegionRows);
    AddSliceRows(product, set_MayaSliceImage);
    AddRows(product, k_RegionSliceRows);
}

}
