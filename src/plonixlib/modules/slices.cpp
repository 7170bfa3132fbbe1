#include "modules/slices.h"

#include <plonix/jobfactory.h>
#include <plonix/parameterrows.h>
#include <plonix/product.h>
#include <zelk/format.h>

namespace plonix {
namespace {

constexpr ParameterRow k_SliceImageRow = {
    .name = p_SliceImage,
    .niceName = "Slice Image",
    .type = Parameter::Multi,
    .flags = Parameter::Required | Parameter::JobParameter | Parameter::NoParentUpdate,
    .help = "The number of slices in each direction (horizontally and vertically). Use 1 to render "
            "the entire image in the given dimension.",
    .fields = {"Horizontal", "Vertical"},
};

/// A product editor can remove any parameter; a plain one then stands in for it.
std::shared_ptr<const Parameter> MultiParameterOf(const PlonixObject& object, const String& name)
{
    const auto parameter = JobFactory::GetTypeParameterInfo(UID(object.Get(p_Type)), name);
    return parameter ? parameter : std::make_shared<Parameter>(Parameter::Multi);
}

vector<int> ParseFields(const Parameter& parameter, const String& value, size_t count)
{
    vector<int> numbers;
    for (size_t i = 0; i < count; ++i)
        numbers.push_back(parameter.Multi_GetField(value, i).Int());
    return numbers;
}

String SliceCountOf(const Job& job, const String& grid)
{
    const vector<int> counts = ParseFields(*MultiParameterOf(job, p_SliceImage), grid, 2);
    return String().AppendSigned(int64{counts[0]} * counts[1]);
}

/// Slices are numbered from 1, row by row. Without a grid, each is a row.
GridCell CellOfSlice(const Job& job, int slice)
{
    vector<int> grid = ReadFields(job, p_SliceImage, 2);
    if (job.GetParameterString(p_SliceImage).Empty())
        grid[1] = job.GetParameterString(p_Slices).Int();
    const int columns = std::max(grid[0], 1);
    return {.column = {(slice - 1) % columns, columns},
            .row = {(slice - 1) / columns, std::max(grid[1], 1)}};
}

/// Returns the slice that a parameter name asks for, unless the job has no such slice.
std::optional<int> RequestedSlice(const Job& job, const String& name)
{
    const int named = name.RightFirst(":").Int();
    const int slice = named != 0 ? named : job.GetParameterString(p_Slice).Int();
    if (slice < 1 || slice > job.GetParameterString(p_Slices).Int())
        return std::nullopt;
    return slice;
}

/// Turns "$(Old)" and "$(Old.X)" into "$(New)" and "$(New.X)".
void RenameReference(String& text, const String& from, const String& to)
{
    for (const char* next : {")", "."})
        text.Replace("$(" + from + next, "$(" + to + next, /*exact=*/false);
}

/// Makes the template of an image's name mean the same in all units, and in the job's own commands.
void BindToSlice(String& text, const Job& job, std::span<const SliceParameters::Pair> pairs,
                 int slice)
{
    for (const SliceParameters::Pair& pair : pairs)
        RenameReference(text, pair.name, SFormat("%s:%d", pair.name, slice));
    RenameReference(text, p_Slice, SFormat("%s:%d", p_Slice, slice));
    if (!job.Parent())
        RenameReference(text, p_Parent, p_ID);
}

}

void AddSliceRows(Product& product, const char* setHandler)
{
    SliceDistributor::FillProduct(product);
    MutableParameterInfo total = product.GetMutableParam(p_Slices);
    total.SetName(p_Slices, "Total Slices");
    total.SetFlags(k_ComputedForSlice);

    AddRow(product, k_SliceImageRow).SetHandler(setHandler);
}

void SliceImageHandler(PlonixObject& object, const String& name, const String& value)
{
    if (auto* job = dynamic_cast<Job*>(&object)) {
        job->SetParameter(p_Slices, SliceCountOf(*job, value));

        // The count was refused. Slices of two different grids would leave holes in the image.
        if (job->GetDistributor().HasBegun(*job))
            return;
    }
    object.Set(name, value);
}

vector<int> ReadFields(const PlonixObject& object, const String& name, size_t count)
{
    const auto parameter = MultiParameterOf(object, name);
    return ParseFields(*parameter, parameter->Get(object, name), count);
}

String AssemblePair(const PlonixObject& object, const String& name, const String& first,
                    const String& second)
{
    return MultiParameterOf(object, name)->Multi_Assemble({first, second});
}

bool SliceParameters::Get(const Job& job, const String& name, String& value) const
{
    const auto asksFor = [&](std::string_view prefix) {
        return EqualNoCase(std::string_view(name).substr(0, prefix.size()), prefix);
    };

    // Job files and product defaults bypass the set handler, so the stored count can be missing or
    // belong to another grid.
    if (name %= p_Slices) {
        const String grid = job.GetParameterString(p_SliceImage);
        if (!grid.Empty())
            value = SliceCountOf(job, grid);
        return !grid.Empty();
    }

    if (asksFor("Slice:")) {
        value = name.RightFirst(":");
        return true;
    }

    if (asksFor(imageName)) {
        value.Clear();
        job.Job::GetParameter(imageName, value);
        if (const std::optional<int> slice = RequestedSlice(job, name))
            BindToSlice(value, job, pairs, *slice);
        return true;
    }

    const auto pair = std::ranges::find_if(pairs, asksFor, &Pair::name);
    if (pair == pairs.end())
        return false;

    const std::optional<int> slice = RequestedSlice(job, name);
    const GridCell cell = slice ? CellOfSlice(job, *slice) : GridCell();
    value = AssemblePair(job, pair->name, pair->compute(job, k_Horizontal, cell.column),
                         pair->compute(job, k_Vertical, cell.row));
    return true;
}

bool SliceParameters::Announce(Job& unit) const
{
    const int slice = unit.GetParameterString(p_Slice).Int();
    if (slice > SliceDistributor::k_Stitch) {
        const auto [column, row] = CellOfSlice(unit, slice);
        unit.DoWorkParameterChange(
            p_Note,
            SFormat("Starting section [ %d, %d ]: ", column.index + 1, row.index + 1)
                + unit.FormatStringWithParameters(area));
        return true;
    }

    unit.DoWorkParameterChange(p_Note, "Stitching...");
    if (!unit.GetParameterOrOption(p_CompositeCommand).Empty())
        return true;
    unit.DoWorkParameterChange(p_Note, "No stitch command supplied");
    return false;
}

}
