#pragma once

#include <span>

#include <plonix/parameterrows.h>
#include <plonix/slicedistributor.h>

/// What the job types share that render one image as a grid of slices and then stitch them.
namespace plonix {

inline constexpr const char* p_CompositeCommand = "CompositeCommand";
inline constexpr const char* p_RenderRegion = "RenderRegion";
inline constexpr const char* p_SliceImage = "SliceImage";

inline constexpr const char* k_SliceNameHelp =
    "The naming convention for each slice of the image. The job's ID is added to the default.";

/// The flags of a parameter that is computed for each slice.
inline constexpr int k_ComputedForSlice =
    Parameter::NoParamDefault | Parameter::JobParameter | Parameter::NoInputDisplay;

using FieldNames = std::initializer_list<const char*>;
inline constexpr FieldNames k_PointFields = {"X", "Y"};
inline constexpr FieldNames k_SizeFields = {"Width", "Height"};
inline constexpr std::initializer_list<SettingRow> k_PairSettings = {{Setting::Separator, " x "}};

/// Describes one of `SliceParameters::pairs`.
constexpr ParameterRow SlicePairRow(const char* name, const char* niceName, FieldNames fields,
                                    const char* help)
{
    return {.name = name,
            .niceName = niceName,
            .type = Parameter::Multi,
            .flags = k_ComputedForSlice,
            .help = help,
            .fields = fields,
            .settings = k_PairSettings};
}

inline constexpr ParameterRow k_CompositeCommandRow = {
    .name = p_CompositeCommand,
    .niceName = "Composite Command",
    .type = Parameter::File,
    .flags = Parameter::JobParameter,
    .help = "The command that joins the slices into one image. There is no default, because the "
            "renderer cannot composite every image type that it writes. Use job parameter "
            "substitution to find and place the slices. If this is blank when the slices are done, "
            "they are not joined.",
};

/// Appends the slice distributor's parameters and "SliceImage", which sets their number.
void AddSliceRows(Product& product, const char* setHandler);
/// The set handler of "SliceImage".
void SliceImageHandler(PlonixObject& object, const String& name, const String& value);

/// Returns the fields of a `Multi` parameter as integers, padded with zeros to `count`.
vector<int> ReadFields(const PlonixObject& object, const String& name, size_t count);
/// Returns a value for a `Multi` parameter with two fields.
String AssemblePair(const PlonixObject& object, const String& name, const String& first,
                    const String& second);

/// A slice's place along one axis of the grid.
struct GridPosition {
    int index = 0;
    int count = 1;

    bool IsLast() const { return index + 1 >= count; }
};

/// A slice's place in the grid. By default it covers the whole image.
struct GridCell {
    GridPosition column;
    GridPosition row;
};

/// The parameters that describe a slice. "Name:3" asks for slice 3, and "Name" for the unit's own.
struct SliceParameters {
    enum Axis { k_Horizontal, k_Vertical };

    /// A parameter with one number for each axis.
    struct Pair {
        const char* name;
        String (*compute)(const Job& job, Axis axis, GridPosition position);
    };

    /// The template of a slice's image name. Its references to `pairs` and "Slice" are bound to that
    /// slice.
    const char* imageName;
    /// Matched by prefix, in this order.
    std::span<const Pair> pairs;
    /// Describes a slice's area in the unit's note.
    const char* area;

    /// Returns false if `name` is none of these parameters. Also computes "Slices" from the grid.
    bool Get(const Job& job, const String& name, String& value) const;
    /// Reports the unit's note. Returns false for a stitch that has no command to run.
    bool Announce(Job& unit) const;
};

/// Turns a render job class into one whose units are slices, followed by a stitch that runs
/// "CompositeCommand" instead of the renderer.
template <class Renderer>
class SlicedJob : public Renderer {
public:
    explicit SlicedJob(const SliceParameters& parameters)
        : Renderer(std::make_unique<SliceDistributor>(this)),
          m_Parameters(parameters)
    {
    }

    bool GetParameter(const String& name, String& value) const override
    {
        return m_Parameters.Get(*this, name, value) || Renderer::GetParameter(name, value);
    }

    int Execute() override
    {
        return m_Parameters.Announce(*this) ? Renderer::Execute() : JobStatus::Complete;
    }

    String CreateCommandLine(Path& executable) override
    {
        if (!IsStitch())
            return Renderer::CreateCommandLine(executable);

        // With "$(Scene.Path)", the image would lie beside a translated copy, which is deleted.
        const Job::RawValuesScope raw;
        return this->FormatCommandOf(p_CompositeCommand);
    }

    String GetLatestExecutable() override
    {
        return IsStitch() ? String() : Renderer::GetLatestExecutable();
    }

    void OnProcessSpawned() override
    {
        if (!IsStitch())
            Renderer::OnProcessSpawned();
    }

private:
    bool IsStitch() const
    {
        return static_cast<const SliceDistributor&>(this->GetDistributor()).IsStitch();
    }

    const SliceParameters& m_Parameters;
};

}
